import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import type { ChatSessionSelection } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { chatQueries } from '../known-chats';

const nothingChosen: ChatSessionSelection = { promptId: null, modelConfig: null };

/** What every composer offers until the writer chooses otherwise, and how the writer does. */
export function useSessionSelection() {
  const client = useQueryClient();
  const { data: selection = nothingChosen } = useQuery({
    queryKey: chatQueries.selection,
    queryFn: async () => (await bridge.chat.getSessionSelection()).data,
  });
  const select = useCallback(
    async (choice: ChatSessionSelection) => {
      client.setQueryData(chatQueries.selection, choice);
      const { data } = await bridge.chat.setSessionSelection(choice);
      client.setQueryData(chatQueries.selection, data);
    },
    [client],
  );
  return { selection, select };
}
