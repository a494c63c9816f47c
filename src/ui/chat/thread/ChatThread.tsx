import { Box } from '@mui/material';
import { Waiting } from '../../kit/lists/Waiting';
import { ThreadActionsContext } from '../message/thread-actions';
import { ContextUsage } from './ContextUsage';
import { MessageList } from './MessageList';
import { CharacterIdentity, NothingSaid, PromptMissing, ReplyMissing } from './Notices';
import { type EnsureConversation, ThreadComposer } from './ThreadComposer';
import { useThread } from './use-thread';

interface ChatThreadProps {
  /** None for a chat that begins with its first message. */
  conversationId: string | null;
  /** Begins the chat. A window that always has one needs none. */
  onEnsureConversation?: EnsureConversation;
}

/** The talk of one chat, and the field in which it goes on. */
export function ChatThread({ conversationId, onEnsureConversation }: ChatThreadProps) {
  const thread = useThread(conversationId);
  const { messages, conversation, choices } = thread;
  const characterName = (conversation?.kind === 'character' && conversation.characterName) || null;
  return (
    <ThreadActionsContext value={thread.actions}>
      <Box
        data-chat={conversationId ?? 'new'}
        sx={{ display: 'flex', flexDirection: 'column', flexGrow: 1, minHeight: 0, gap: 1 }}
      >
        {characterName && <CharacterIdentity name={characterName} />}
        {thread.isLoading ? (
          <Box sx={{ flexGrow: 1 }}>
            <Waiting />
          </Box>
        ) : conversationId && messages.length > 0 ? (
          <MessageList key={conversationId} {...{ thread, conversationId, characterName }} />
        ) : (
          <NothingSaid />
        )}
        <ContextUsage conversationId={conversationId} messages={messages} />
        {choices.isPromptMissing && <PromptMissing />}
        <ReplyMissing thread={thread} />
        <ThreadComposer thread={thread} onEnsureConversation={onEnsureConversation} />
        {thread.dialog}
      </Box>
    </ThreadActionsContext>
  );
}
