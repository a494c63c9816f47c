import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { DEFAULT_CHAT_TITLE } from '#shared/records/chat-defaults';
import { bridge } from '../kit/bridge';
import { readAgain } from '../kit/records/refreshers';
import { CHATS_QUERY_KEY, chatQueries, showConversation } from './chat-queries';
import { getChatStreamState } from './streaming-store';

/** Keeps all loaded chats up to date when they change in any window. Every page contains it. */
export function ChatChangeRefresher() {
  const client = useQueryClient();
  useEffect(() => {
    const { chat } = bridge;
    const endTitling = (id: string) => client.setQueryData(chatQueries.titling(id), false);
    const unsubscribers = [
      chat.onConversationUpdated(({ conversation }) => {
        const { id } = conversation;
        if (conversation.userRenamed || conversation.title !== DEFAULT_CHAT_TITLE) endTitling(id);
        showConversation(client, conversation);
        // A read that began before the change would bring back the older chat.
        readAgain(client, { queryKey: [CHATS_QUERY_KEY] });
        // A window that streams the reply itself loads the messages at the end of the reply.
        if (!getChatStreamState(id).isStreaming)
          readAgain(client, { queryKey: chatQueries.branchContent(id) });
      }),
      // The program sends this only at the end.
      chat.onAutoTitleStatusChanged(({ conversationId }) => endTitling(conversationId)),
      chat.onSessionSelectionUpdated(({ selection }) =>
        client.setQueryData(chatQueries.selection, selection),
      ),
      chat.onWindowState(({ detachedConversationIds }) => {
        client.setQueryData(chatQueries.detached, detachedConversationIds);
        // An answer that is still on its way may be older, and would lock the chat of a closed window.
        readAgain(client, { queryKey: chatQueries.detached });
        // The program also sends this event when a chat is deleted, so the lists must be loaded again. A sidebar that opens later
        // must not choose the deleted chat from its old list.
        client.removeQueries({ queryKey: chatQueries.conversations(), type: 'inactive' });
        readAgain(client, { queryKey: [CHATS_QUERY_KEY] });
      }),
    ];
    // Chats may have changed after they were loaded and before this component was listening.
    readAgain(client, { queryKey: ['chat'] });
    readAgain(client, { queryKey: [CHATS_QUERY_KEY] });
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe();
    };
  }, [client]);
  return null;
}
