/*
 * Runs the search through the bridge and derives from the query what the view shows. `state` is
 * what the writer has entered, and `searched` is a copy that follows after a pause of 120 ms; only
 * the copy goes into the request. The helpers at the end flatten a result and give each hit a
 * string key.
 */
import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { EntitySearchHit, EntitySearchResult } from '#shared/records/search';
import { bridge } from '../kit/bridge';
import type { GlobalSearchUiState } from './search-state';

const DEBOUNCE_MS = 120;
const MIN_QUERY_LENGTH = 2;

/** Searches while the writer types. `searchNow` searches without delay, and repeats an unchanged search. */
export function useSearch(novelId: string, state: GlobalSearchUiState) {
  const [searched, setSearched] = useState(state);
  // Each new `state` clears the timer of the one before. Objects are compared by identity, so the
  // caller must pass the same object while nothing changes; otherwise the timer restarts at every
  // render and `isSearching` stays true.
  useEffect(() => {
    const timer = setTimeout(() => setSearched(state), DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [state]);

  const request = { ...searched, novelId, query: searched.query.trim() };
  // Looks at the current input and not at the delayed copy, so old results vanish at once when the
  // query gets too short. "a " is trimmed to one character and does not count.
  const isLongEnough = state.query.trim().length >= MIN_QUERY_LENGTH;
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: ['entitySearch', request],
    queryFn: async () => (await bridge.entitySearch.search(request)).data,
    enabled: isLongEnough && request.query.length >= MIN_QUERY_LENGTH,
    placeholderData: keepPreviousData,
    // Each pause in typing makes another request. Without this, all their answers would stay in memory for minutes.
    gcTime: 0,
  });
  return {
    results: isLongEnough && !error ? data : undefined,
    error: isLongEnough ? error : null,
    isSearching: isFetching || searched !== state,
    isLongEnough,
    searchNow() {
      // The pending timer may still fire later, but it then sets the same object, which changes
      // nothing.
      if (searched !== state) setSearched(state);
      else if (isLongEnough) void refetch();
    },
  };
}

export const hitsOf = ({ lore, notes, chats }: EntitySearchResult): EntitySearchHit[] => [
  ...lore,
  ...notes,
  ...chats,
];

/**
 * A chat needs the branch in its key, since two branches of one conversation can both be hits.
 */
export const searchResultKey = (hit: EntitySearchHit): string =>
  hit.entityType === 'chat'
    ? `chat:${hit.conversationId}:${hit.branchId}`
    : `${hit.entityType}:${hit.entityId}`;
