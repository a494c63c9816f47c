import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { ChatConversation } from '#shared/records/chat';
import { bridge } from '../shell/bridge';
import { sortChatConversations } from './conversations';
import { chatQueries } from './known-chats';
import { getChatStreamState } from './streaming-store';

/** On every page: whatever a chat has become, in whichever window, it is shown so everywhere. */
export function ChatChangeRefresher() {
  const client = useQueryClient();
  useEffect(() => {
    const { chat } = bridge;
    const ends = [
      chat?.onConversationUpdated(({ conversation }) => {
        const { id, novelId } = conversation;
        client.setQueryData(chatQueries.conversation(id), conversation);
        client.setQueryData(
          chatQueries.conversations(novelId),
          (known?: ChatConversation[]) =>
            known && sortChatConversations([...known.filter((other) => other.id !== id), conversation]),
        );
        // A window that hears the reply itself reads it at its end.
        if (!getChatStreamState(id).isStreaming) client.invalidateQueries({ queryKey: chatQueries.talk(id) });
      }),
      chat?.onWindowState(({ detachedConversationIds }) => {
        client.setQueryData(chatQueries.detached, detachedConversationIds);
        // A chat that is deleted leaves its window first.
        client.invalidateQueries({ queryKey: ['chat', 'conversations'] });
      }),
    ];
    return () => {
      for (const end of ends) end?.();
    };
  }, [client]);
  return null;
}
