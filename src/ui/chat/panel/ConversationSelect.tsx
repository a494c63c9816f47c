/*
 * Draws the list from which the writer picks a chat. Chats that are open in their own windows stay
 * listed with a note but cannot be picked, except that the selected one is never disabled. The
 * selection belongs to the caller, which learns of a choice through onSelect.
 */
import { ListItemText, MenuItem, TextField } from '@mui/material';
import type { ChatConversation } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { useDetachedChats } from '../chat-queries';
import { shownChatTitle } from '../conversations';

interface ConversationSelectProps {
  conversations: readonly ChatConversation[];
  selectedId: string | null;
  /** Shown when no chat is selected. */
  emptyLabel?: string;
  onSelect: (id: string) => void;
}

export function ConversationSelect(props: ConversationSelectProps) {
  const { conversations, selectedId, emptyLabel = '', onSelect } = props;
  const detachedIds = useDetachedChats();
  const translate = useTexts();
  // Serves both the closed field and the list entries. The field passes an empty string when
  // nothing is selected; no chat has that id, so emptyLabel appears.
  const titleOf = (id: unknown) => {
    const chat = conversations.find((listed) => listed.id === id);
    return chat ? shownChatTitle(chat) : emptyLabel;
  };
  // An id that is not in the list becomes an empty value, as the select expects one of its
  // options. `displayEmpty` is needed for renderValue to run on that value.
  return (
    <TextField
      select
      size="small"
      margin="none"
      fullWidth
      label={translate('chat.sidebar.conversationLabel')}
      value={conversations.some(({ id }) => id === selectedId) ? selectedId : ''}
      disabled={conversations.length === 0}
      onChange={({ target }) => onSelect(target.value)}
      slotProps={{ select: { displayEmpty: true, renderValue: titleOf } }}
    >
      {conversations.map(({ id }) => (
        <MenuItem key={id} value={id} disabled={detachedIds.includes(id) && id !== selectedId}>
          <ListItemText
            primary={titleOf(id)}
            secondary={detachedIds.includes(id) ? translate('chat.sidebar.detachedLabel') : undefined}
            slotProps={{ primary: { noWrap: true } }}
          />
        </MenuItem>
      ))}
    </TextField>
  );
}
