/*
 * Shows one selected item as a chip with its name, amount and icon, which are looked up in the
 * story by the item. The chip keeps no state: its cross first takes care of the focus and then
 * leaves the removal to the parent.
 */
import { Chip } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { focusAfterDeletion } from '../../kit/keys/focus-after-deletion';
import { Tooltip } from '../../kit/look/Tooltip';
import type { ContentSelectionItem } from './input-values';
import { findContent, type StoryContent } from './story-content';

interface ContentSelectionChipProps {
  item: ContentSelectionItem;
  story: StoryContent;
  onDelete: () => void;
}

/** A chip for a part of the story that the writer has selected. */
export function ContentSelectionChip({ item, story, onDelete }: ContentSelectionChipProps) {
  const translate = useTexts();
  const content = findContent(story, item);
  // An item without content is either still loading or no longer found, and the label tells which.
  const placeholder = story.isLoading ? '…' : translate('prompts.contentSelectionMenu.missing');
  const amount = content?.isHiddenFromAi ? translate('lore.notSent') : content?.amount;
  // A name "Anna" with the amount "200" gives "Anna: 200", and without an amount just "Anna".
  const label = content ? [content.name, amount].filter(Boolean).join(': ') : placeholder;
  const Icon = content?.icon;
  return (
    <Tooltip title={content?.isHiddenFromAi ? translate('lore.keptFromAi') : (content?.place ?? '')}>
      <Chip
        size="small"
        icon={Icon && <Icon />}
        label={label}
        {...(content?.isHiddenFromAi && { variant: 'outlined', color: 'warning' })}
        onDelete={() => {
          // Comes before the deletion, while the chip is still in the page.
          focusAfterDeletion();
          onDelete();
        }}
        sx={{ borderRadius: '8px', maxWidth: 280 }}
      />
    </Tooltip>
  );
}
