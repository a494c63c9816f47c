/*
 * Shows pinned and attached items as one row of chips that wraps and scrolls. The caller owns both
 * lists, so removing or pinning just calls back and the chips follow with the next props.
 */
import { Box, Chip } from '@mui/material';
import type { ChatAttachmentRef } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { focusAfterDeletion } from '../../kit/keys/focus-after-deletion';
import { type AttachmentChoice, isSameAttachment } from './attachments';
import { PinButton } from './PinButton';

/** The attachments of the next message. */
export function AttachmentChips({ pinned, attached, options, onToggle, onTogglePin }: AttachmentChoice) {
  const translate = useTexts();
  const remove = (attachment: ChatAttachmentRef) => {
    // Comes before the toggle, while the chip to be removed is still rendered.
    focusAfterDeletion();
    onToggle(attachment);
  };
  if (pinned.length + attached.length === 0) return null;
  // Pinned ones come first. The flag also takes away the delete button, so a pinned chip has to be
  // unpinned by its pin button.
  const chips = [
    ...pinned.map((attachment) => ({ attachment, isPinned: true })),
    ...attached.map((attachment) => ({ attachment, isPinned: false })),
  ];
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.5, maxHeight: 104, overflowY: 'auto' }}>
      {chips.map(({ attachment, isPinned }) => {
        // An attachment is only a reference, so its name has to come from the options. If none
        // matches, the chip gets a general text but can still be removed.
        const knownOption = options.find((option) => isSameAttachment(option, attachment));
        const name = knownOption?.label ?? translate('chat.composer.missingAttachment');
        return (
          <Box key={attachment.type + attachment.entityId} sx={{ display: 'flex', minWidth: 0 }}>
            <Chip
              size="small"
              label={knownOption?.isHiddenFromAi ? `${name}: ${translate('lore.notSent')}` : name}
              title={knownOption?.isHiddenFromAi ? translate('lore.keptFromAi') : undefined}
              color={knownOption?.isHiddenFromAi ? 'warning' : 'default'}
              variant={isPinned || knownOption?.isHiddenFromAi ? 'outlined' : 'filled'}
              onDelete={isPinned ? undefined : () => remove(attachment)}
            />
            {onTogglePin && (
              <PinButton
                name={name}
                isPinned={isPinned}
                onClick={() => onTogglePin(attachment)}
                sx={{ width: 24, height: 24, '& svg': { fontSize: 14 } }}
              />
            )}
          </Box>
        );
      })}
    </Box>
  );
}
