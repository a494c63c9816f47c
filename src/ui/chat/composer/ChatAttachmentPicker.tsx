/*
 * Offers the attachable parts of the story, one type per tab, narrowed by a search and reachable
 * with the arrow keys. The dialog keeps just the tab and the search text. What is attached or
 * pinned belongs to the caller: a row reports a click through onToggle or onTogglePin and shows
 * the change when new props arrive.
 */
import Close from '@mui/icons-material/Close';
import {
  Box,
  Checkbox,
  Dialog,
  DialogContent,
  DialogTitle,
  IconButton,
  List,
  ListItem,
  ListItemButton,
  ListItemIcon,
  ListItemText,
  Tab,
  Tabs,
  Typography,
} from '@mui/material';
import { useState } from 'react';
import type { ChatAttachmentType } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { type ListStop, useArrowKeyList } from '../../kit/lists/arrow-key-list';
import { SearchField } from '../../kit/lists/SearchField';
import { isSearchMatch } from '../../kit/lists/search-match';
import {
  type AttachmentChoice,
  type AttachmentOption,
  CHAT_ATTACHMENT_TABS,
  includesAttachment,
} from './attachments';
import { PinButton } from './PinButton';

/**
 * The whole choice is passed on to each row by spreading the props, so a field added to
 * AttachmentChoice reaches the rows too.
 */
interface ChatAttachmentPickerProps extends AttachmentChoice {
  open: boolean;
  onClose: () => void;
}

/** A dialog for attaching parts of the story to the next message. */
export function ChatAttachmentPicker(props: ChatAttachmentPickerProps) {
  const { open, onClose, options } = props;
  const translate = useTexts();
  const [tab, setTab] = useState<ChatAttachmentType>('loreEntry');
  // Kept when the tab changes, so the same search then applies to the other type.
  const [search, setSearch] = useState('');
  const shownOptions = options.filter(({ type, label }) => type === tab && isSearchMatch(search, label));
  // The ids are given in the order shown, after filtering, so the arrow keys skip what is filtered
  // out. An id is enough as a key here because one tab holds a single type. The chips, which mix
  // types, put the type before it.
  const { list, stopOf } = useArrowKeyList(shownOptions.map(({ entityId }) => entityId));
  return (
    <Dialog open={open} onClose={onClose} fullWidth maxWidth="sm" aria-labelledby="chat-attachments">
      <Box sx={{ display: 'flex', alignItems: 'center', pr: 2 }}>
        <DialogTitle id="chat-attachments" sx={{ flexGrow: 1 }}>
          {translate('chat.attachments.title')}
        </DialogTitle>
        <IconButton aria-label={translate('ra.action.close')} onClick={onClose}>
          <Close />
        </IconButton>
      </Box>
      <Tabs
        value={tab}
        onChange={(_, next) => setTab(next)}
        variant="scrollable"
        scrollButtons="auto"
        sx={{ flexShrink: 0, px: 2 }}
      >
        {CHAT_ATTACHMENT_TABS.map(({ type, label }) => (
          <Tab key={type} value={type} label={translate(label)} sx={{ minWidth: 0 }} />
        ))}
      </Tabs>
      <DialogContent sx={{ display: 'flex', flexDirection: 'column', gap: 1, height: 480, pt: 2 }}>
        <SearchField
          autoFocus
          value={search}
          onChange={setSearch}
          label={translate('chat.attachments.search')}
        />
        {shownOptions.length === 0 && (
          <Typography color="text.secondary" sx={{ m: 'auto' }}>
            {translate('chat.attachments.empty')}
          </Typography>
        )}
        <Box {...list} sx={{ overflowY: 'auto' }}>
          <List dense disablePadding>
            {shownOptions.map((option) => (
              <Choice key={option.entityId} option={option} stop={stopOf(option.entityId)} {...props} />
            ))}
          </List>
        </Box>
      </DialogContent>
    </Dialog>
  );
}

interface ChoiceProps extends ChatAttachmentPickerProps {
  option: AttachmentOption;
  /**
   * Spread onto the row's button, which makes it a stop for the arrow keys.
   */
  stop: ListStop;
}

function Choice({ option, stop, attached, pinned, onToggle, onTogglePin }: ChoiceProps) {
  const translate = useTexts();
  // Takes off what is only for display. The rest is the reference that is compared and handed to
  // the callbacks.
  const { label: name, isHiddenFromAi = false, ...attachment } = option;
  const isPinned = includesAttachment(pinned, attachment);
  // A pinned attachment counts as chosen even if it is not in `attached`. Its row is then checked,
  // and a click does nothing until it is unpinned.
  const isChosen = isPinned || includesAttachment(attached, attachment);
  // An attachment that was selected before it was hidden from the AI can still be removed.
  const isOffered = !isHiddenFromAi || isChosen;
  // The row's button plays the checkbox for screen readers, while the real Checkbox is just its
  // picture, out of the tab order and hidden from them. A pinned row is marked with aria-disabled
  // alone, so it can still get the focus. A hidden option that was not chosen is really disabled
  // and has no pin button.
  return (
    <ListItem
      disablePadding
      secondaryAction={
        onTogglePin &&
        isOffered && <PinButton name={name} isPinned={isPinned} onClick={() => onTogglePin(attachment)} />
      }
    >
      <ListItemButton
        {...stop}
        role="checkbox"
        aria-checked={isChosen}
        disabled={!isOffered}
        aria-disabled={isPinned || !isOffered}
        aria-label={translate(`chat.attachments.${isPinned ? 'includePinnedAria' : 'includeAria'}`, { name })}
        onClick={() => isPinned || onToggle(attachment)}
      >
        <ListItemIcon sx={{ minWidth: 36 }}>
          <Checkbox
            component="span"
            edge="start"
            size="small"
            checked={isChosen}
            disabled={isPinned}
            disableRipple
            slotProps={{ input: { 'aria-hidden': true, tabIndex: -1 } }}
            sx={{ p: 0.5 }}
          />
        </ListItemIcon>
        <ListItemText primary={name} secondary={isHiddenFromAi && translate('lore.keptFromAi')} />
      </ListItemButton>
    </ListItem>
  );
}
