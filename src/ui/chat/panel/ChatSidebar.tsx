import { MenuItem, TextField } from '@mui/material';
import { useEffect } from 'react';
import { useTranslate } from 'react-admin';
import { bridge } from '../../shell/bridge';
import { useOpenNovelId } from '../../shell/refreshers';
import { useConversations, useDetachedChats } from '../known-chats';
import { ChatThread } from '../thread/ChatThread';

interface ChatSidebarProps {
  activeConversationId: string | null;
  activeBranchId: string | null;
  onSelectConversation: (id: string | null) => void;
  onSelectBranch: (id: string | null) => void;
}

/** The chats of the open novel, one of which is shown. */
export function ChatSidebar(props: ChatSidebarProps) {
  const { activeConversationId, onSelectConversation } = props;
  const translate = useTranslate();
  const novelId = useOpenNovelId();
  const { data: conversations } = useConversations(novelId);
  const detached = useDetachedChats();
  const available = conversations?.filter(({ id }) => !detached.includes(id));
  const shown = available?.find(({ id }) => id === activeConversationId) ?? null;
  const first = available?.[0];
  useEffect(() => {
    if (!activeConversationId && first) onSelectConversation(first.id);
  }, [activeConversationId, first, onSelectConversation]);
  const begin = async () => {
    const { data } = await bridge.chat.createConversation({ novelId });
    onSelectConversation(data.conversation.id);
    return { conversationId: data.conversation.id, branchId: data.branch.id };
  };
  return (
    <>
      <TextField
        select
        size="small"
        margin="none"
        fullWidth
        label={translate('chat.sidebar.conversationLabel')}
        value={shown?.id ?? ''}
        onChange={({ target }) => onSelectConversation(target.value)}
      >
        {(available ?? []).map(({ id, title }) => (
          <MenuItem key={id} value={id}>
            {title}
          </MenuItem>
        ))}
      </TextField>
      <ChatThread conversationId={shown?.id ?? null} onEnsureConversation={begin} />
    </>
  );
}
