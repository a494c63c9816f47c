/*
 * Lays out a chat as a column, with its messages or a placeholder above, notices below them and
 * the composer at the end. `useThread` supplies the state, and most parts receive the whole
 * `thread` object. The message actions travel by context instead, together with the two flags that
 * tell whether the chat is busy or lacks a prompt. The message list is keyed by the chat, so that
 * another chat gets a new list and inherits no state from the former one.
 */
import { Box, useMediaQuery } from '@mui/material';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { ChatComposer } from '../composer/ChatComposer';
import type { NewMessageProps } from '../composer/NewMessage';
import { lowWindow } from '../low-window';
import { ContextUsage } from './ContextUsage';
import { MessageList } from './MessageList';
import { ThreadActionsContext } from './message-actions';
import { CharacterIdentity, EmptyThread, PromptMissing, ReplyMissing } from './Notices';
import { useThread } from './use-thread';

/**
 * `thread` is left out of the props because the component creates it itself from `conversationId`.
 */
interface ChatThreadProps extends Omit<NewMessageProps, 'thread'> {
  /** Null for a new chat, which is created with its first message. */
  conversationId: string | null;
}

/** The messages of a chat and the composer. */
export function ChatThread({ conversationId, onEnsureConversation }: ChatThreadProps) {
  const thread = useThread(conversationId);
  const { messages, conversation, messageActions } = thread;
  const isLow = useMediaQuery(lowWindow);
  const requiresPromptSelection = thread.choices.isPromptMissing;
  // An open edit counts as busy too, even while no reply is streamed.
  const isBusy = thread.isStreaming || thread.editing.editSession !== null;
  // An empty or absent name becomes null as well. `MessageList` compares with null to decide on
  // the character badge, so an empty string must not get through.
  const characterName = (conversation?.kind === 'character' && conversation.characterName) || null;
  return (
    <ThreadActionsContext value={{ ...messageActions, isBusy, requiresPromptSelection }}>
      <Box
        data-chat={conversationId ?? 'new'}
        sx={{ display: 'flex', flexDirection: 'column', flexGrow: 1, minHeight: 0, gap: 1 }}
      >
        {characterName && <CharacterIdentity name={characterName} />}
        {thread.isLoading ? (
          <Box sx={{ flexGrow: 1 }}>
            <LoadingIndicator />
          </Box>
        ) : conversationId && messages.length > 0 ? (
          <MessageList key={conversationId} {...{ thread, conversationId, characterName }} />
        ) : (
          <EmptyThread />
        )}
        {!isLow && <ContextUsage thread={thread} />}
        {requiresPromptSelection && <PromptMissing />}
        <ReplyMissing thread={thread} />
        <ChatComposer thread={thread} onEnsureConversation={onEnsureConversation} />
        {thread.dialog}
      </Box>
    </ThreadActionsContext>
  );
}
