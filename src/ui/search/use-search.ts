import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { EntitySearchHit, EntitySearchResult } from '#shared/records/search';
import { bridge } from '../kit/bridge';
import type { GlobalSearchUiState } from './search-state';

/** In milliseconds after the last key. */
const pause = 120;
const shortest = 2;

/** Looks for what the writer types, as they type; `searchNow` does not wait for the pause, and looks again for the same. */
export function useSearch(novelId: string, state: GlobalSearchUiState) {
  const [asked, setAsked] = useState(state);
  useEffect(() => {
    const timer = setTimeout(() => setAsked(state), pause);
    return () => clearTimeout(timer);
  }, [state]);

  const request = { ...asked, novelId, query: asked.query.trim() };
  const isLongEnough = state.query.trim().length >= shortest;
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: ['entitySearch', request],
    queryFn: async () => (await bridge.entitySearch.search(request)).data,
    enabled: isLongEnough && request.query.length >= shortest,
    placeholderData: keepPreviousData,
    gcTime: 0,
  });
  return {
    results: isLongEnough && !error ? data : undefined,
    error: isLongEnough ? error : null,
    isSearching: isFetching || asked !== state,
    isLongEnough,
    searchNow() {
      if (asked !== state) setAsked(state);
      else if (isLongEnough) void refetch();
    },
  };
}

export const hitsOf = ({ lore, notes, chats }: EntitySearchResult): EntitySearchHit[] => [
  ...lore,
  ...notes,
  ...chats,
];

export const searchResultKey = (hit: EntitySearchHit): string =>
  hit.entityType === 'chat'
    ? `chat:${hit.conversationId}:${hit.branchId}`
    : `${hit.entityType}:${hit.entityId}`;
