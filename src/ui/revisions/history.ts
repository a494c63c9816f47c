import { type QueryClient, useQuery } from '@tanstack/react-query';
import type { NovelRevision } from '#shared/records/revisions';
import { bridge } from '../shell/bridge';

/** The revisions within reach, the last one first. */
export function useRevisionHistory(novelId: string) {
  return useQuery({
    queryKey: ['novelRevisions', 'getHistory', novelId],
    queryFn: async () => (await bridge.novelRevisions.getHistory(novelId)).data,
  });
}

/** How the novel was built then, and which texts it had. That never changes. */
export function readRevision(client: QueryClient, id: string): Promise<NovelRevision> {
  return client.fetchQuery({
    queryKey: ['novelRevisions', 'getOne', { id }],
    staleTime: 'static',
    async queryFn() {
      const { data } = await bridge.novelRevisions.getOne(id);
      if (!data) throw new Error('Revision not found');
      return data;
    },
  });
}
