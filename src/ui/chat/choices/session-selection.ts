/*
 * Reads the selection through a cached query and writes it through the bridge. Both use the same
 * query key, so a new choice reaches the components that use this hook.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import type { ChatSessionSelection } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { chatQueries } from '../chat-queries';

const emptySelection: ChatSessionSelection = { promptId: null, modelConfig: null };

/** The prompt and model for new chats. All windows share them. */
export function useSessionSelection() {
  const client = useQueryClient();
  const { data: selection = emptySelection } = useQuery({
    queryKey: chatQueries.selection,
    queryFn: async () => (await bridge.chat.getSessionSelection()).data,
  });
  const select = useCallback(
    async (choice: ChatSessionSelection) => {
      // Shows the choice at once, before the bridge has answered.
      client.setQueryData(chatQueries.selection, choice);
      const { data } = await bridge.chat.setSessionSelection(choice);
      // The answer replaces the choice, because a missing prompt or model may have become a
      // default.
      client.setQueryData(chatQueries.selection, data);
    },
    [client],
  );
  return { selection, select };
}
