import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { bridge } from '../kit/bridge';
import { readAgain } from '../kit/refreshers';
import { DEFAULT_CHAT_TITLE } from './conversations';
import { chatQueries, showConversation } from './known-chats';
import { getChatStreamState } from './streaming-store';

/** On every page: whatever a chat has become, in whichever window, it is shown so everywhere. */
export function ChatChangeRefresher() {
  const client = useQueryClient();
  useEffect(() => {
    const { chat } = bridge;
    const endTitling = (id: string) => client.setQueryData(chatQueries.titling(id), false);
    const ends = [
      chat?.onConversationUpdated(({ conversation }) => {
        const { id } = conversation;
        if (conversation.userRenamed || conversation.title !== DEFAULT_CHAT_TITLE) endTitling(id);
        showConversation(client, conversation);
        readAgain(client, { queryKey: chatQueries.summaries });
        // A window that hears the reply itself reads it at its end.
        if (!getChatStreamState(id).isStreaming) readAgain(client, { queryKey: chatQueries.talk(id) });
      }),
      chat?.onAutoTitleStatusChanged(({ conversationId }) => endTitling(conversationId)),
      chat?.onSessionSelectionUpdated(({ selection }) =>
        client.setQueryData(chatQueries.selection, selection),
      ),
      chat?.onWindowState(({ detachedConversationIds }) => {
        client.setQueryData(chatQueries.detached, detachedConversationIds);
        // A chat that is deleted leaves its window first.
        readAgain(client, { queryKey: ['chat', 'conversations'] });
        readAgain(client, { queryKey: chatQueries.summaries });
      }),
    ];
    // The page may have shown chats before it listened.
    readAgain(client, { queryKey: ['chat'] });
    return () => {
      for (const end of ends) end?.();
    };
  }, [client]);
  return null;
}
