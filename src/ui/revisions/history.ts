import { type QueryClient, useInfiniteQuery, useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { type NovelRevision, REVISIONS_PER_PAGE, type RevisionEntry } from '#shared/records/revisions';
import { bridge } from '../kit/bridge';

const queryKey = (novelId: string) => ['novelRevisions', 'getHistory', novelId];

/** The last one first: the newest revisions, older ones once somebody has asked for them, and those of `wantedIds`. */
export function useRevisionHistory(novelId: string, wantedIds: readonly string[] = []) {
  const stretches = useInfiniteQuery({
    queryKey: queryKey(novelId),
    initialPageParam: undefined as number | undefined,
    queryFn: async ({ pageParam: before }) =>
      (await bridge.novelRevisions.getHistory(novelId, { before })).data,
    getNextPageParam([newest]) {
      const before = (newest?.number ?? 0) - REVISIONS_PER_PAGE + 1;
      return before > 1 ? before : undefined;
    },
  });
  const listed = stretches.data?.pages;
  const missingIds = wantedIds.filter((id) => listed && !listed.flat().some((entry) => entry.id === id));
  const others = useQuery({
    queryKey: [...queryKey(novelId), missingIds],
    queryFn: async () => (await bridge.novelRevisions.getHistory(novelId, { ids: missingIds })).data,
    enabled: missingIds.length > 0,
  });
  const isComplete = listed && !others.isLoading;
  const history = useMemo(
    () => (isComplete ? inOrder([...listed, others.data ?? []].flat()) : undefined),
    [isComplete, listed, others.data],
  );
  const { error, hasNextPage, fetchNextPage } = stretches;
  return { history, error, showOlder: hasNextPage ? () => void fetchNextPage() : null };
}

/** A named one is listed with each newer stretch. */
const inOrder = (entries: RevisionEntry[]): RevisionEntry[] =>
  [...new Map(entries.map((entry) => [entry.id, entry])).values()].sort(
    (one, other) => other.number - one.number,
  );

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
