import { type QueryClient, useInfiniteQuery, useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { type NovelRevision, REVISIONS_PER_PAGE, type RevisionEntry } from '#shared/records/revisions';
import { bridge } from '../kit/bridge';

const queryKey = (novelId: string) => ['novelRevisions', 'getHistory', novelId];

/** The revisions of a novel, newest first. Older ones are loaded on demand; those in `wantedIds` always. */
export function useRevisionHistory(novelId: string, wantedIds: readonly string[] = []) {
  const pages = useInfiniteQuery({
    queryKey: queryKey(novelId),
    initialPageParam: undefined as number | undefined,
    queryFn: async ({ pageParam: before }) =>
      (await bridge.novelRevisions.getHistory(novelId, { before })).data,
    getNextPageParam([newest]) {
      // The oldest entry does not tell where the page ends, because each page also has all older revisions with a name.
      const before = (newest?.number ?? 0) - REVISIONS_PER_PAGE + 1;
      return before > 1 ? before : undefined;
    },
  });
  const listed = pages.data?.pages;
  const missingIds = wantedIds.filter((id) => listed && !listed.flat().some((entry) => entry.id === id));
  const requestedRevision = useQuery({
    queryKey: [...queryKey(novelId), missingIds],
    queryFn: async () => (await bridge.novelRevisions.getHistory(novelId, { ids: missingIds })).data,
    enabled: missingIds.length > 0,
  });
  const isComplete = listed && !requestedRevision.isLoading;
  const history = useMemo(
    () => (isComplete ? sortUnique([...listed, requestedRevision.data ?? []].flat()) : undefined),
    [isComplete, listed, requestedRevision.data],
  );
  const { error, hasNextPage, fetchNextPage } = pages;
  return { history, error, showOlder: hasNextPage ? () => void fetchNextPage() : null };
}

/** Removes duplicates: a revision from `wantedIds` can be in a page that is loaded later. */
const sortUnique = (entries: RevisionEntry[]): RevisionEntry[] =>
  [...new Map(entries.map((entry) => [entry.id, entry])).values()].sort(
    (one, other) => other.number - one.number,
  );

/** Loads the structure of a revision and the ids of its texts. Both never change. */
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
