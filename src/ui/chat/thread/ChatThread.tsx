import { Box } from '@mui/material';
import { Waiting } from '../../shell/lists/Waiting';
import { ThreadActionsContext } from '../message/thread-actions';
import { useChatStream } from '../streaming-store';
import { ContextUsage } from './ContextUsage';
import { MessageList } from './MessageList';
import { CharacterIdentity, NothingSaid, PromptMissing, ReplyFailed } from './Notices';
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
  const { messages, conversation, choices, changes } = thread;
  const failure = useChatStream(conversationId, (stream) => stream.failure);
  const characterName = (conversation?.kind === 'character' && conversation.characterName) || null;
  const retry = () => {
    const { sourceAssistantMessageId: answerId, ...request } = failure!.request;
    const answer = messages.find(({ id }) => id === answerId);
    // The branch of an answer that never came is gone.
    if (answer) changes.regenerate(answer);
    else thread.say({ ...request, isRetry: true });
  };
  return (
    <ThreadActionsContext value={thread.actions}>
      <Box sx={{ display: 'flex', flexDirection: 'column', flexGrow: 1, minHeight: 0, gap: 1 }}>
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
        {failure && <ReplyFailed error={failure.error} onRetry={retry} />}
        <ThreadComposer thread={thread} onEnsureConversation={onEnsureConversation} />
        {thread.dialog}
      </Box>
    </ThreadActionsContext>
  );
}
