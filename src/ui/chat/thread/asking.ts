import { useQueryClient } from '@tanstack/react-query';
import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatConversation, ChatMessage } from '#shared/records/chat';
import { useWarning } from '../attempts';
import { DEFAULT_CHAT_TITLE } from '../conversations';
import { chatQueries } from '../known-chats';
import { askInChat, isInChat } from '../replies';
import { getChatStreamState } from '../streaming-store';

const isUntitled = ({ kind, title, userRenamed }: ChatConversation) =>
  kind === 'standard' && title === DEFAULT_CHAT_TITLE && !userRenamed;

/**
 * Asks in a chat, and tells the writer what went wrong. Resolves when the reply is over: false if the question has
 * not come to stand in the chat.
 */
export function useAsking() {
  const client = useQueryClient();
  const warn = useWarning();
  return async (request: ChatSendRequest, before: readonly ChatMessage[]): Promise<boolean> => {
    const { conversationId } = request;
    const isFirst = before.every(({ role }) => role !== 'user');
    const end = await askInChat(request);
    if (end === 'whole') {
      const conversation = client.getQueryData<ChatConversation>(chatQueries.conversation(conversationId));
      const hasAnswer = getChatStreamState(conversationId).streamingContent.trim() !== '';
      if (isFirst && hasAnswer && conversation && isUntitled(conversation))
        client.setQueryData(chatQueries.titling(conversationId), true);
      return true;
    }
    if (end instanceof Error) warn('chat.sendError', end);
    return isInChat(request).catch(() => true);
  };
}
