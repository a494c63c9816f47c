/*
 * Shows the search panel of the current novel, or nothing without one. The query and filters live
 * in session storage under a key for the novel; each render reads them into a valid state, which
 * drives the search. Changes from the field and the filters go back through one function. The
 * outcome below is a hint, an error, a status line or the hits with a preview.
 */
import { Alert, Stack, Typography } from '@mui/material';
import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { EntitySearchResult } from '#shared/records/search';
import { useTexts } from '../i18n/use-texts';
import { messageOf } from '../kit/errors';
import { useSessionStorageState } from '../kit/frame/stored-state';
import { SearchField } from '../kit/lists/SearchField';
import { SearchFilters } from './SearchFilters';
import { SearchResultPreview } from './SearchResultPreview';
import { SearchResults } from './SearchResults';
import {
  DEFAULT_GLOBAL_SEARCH_STATE,
  type GlobalSearchUiState,
  readSearchState,
  searchStateKey,
} from './search-state';
import { hitsOf, searchResultKey, useSearch } from './use-search';

interface GlobalSearchSidebarProps {
  novelId: string | null;
  /** Changes whenever the writer opens the search. The field gets the focus then. */
  focusKey: number;
}

/** Searches the lore, the notes and the chats of a novel. */
export const GlobalSearchSidebar = ({ novelId, focusKey }: GlobalSearchSidebarProps) =>
  novelId && <SearchPanel key={novelId} novelId={novelId} focusKey={focusKey} />;

/**
 * The caller uses the novel's id as the key, so another novel gets a new panel and no local state
 * carries over.
 */
function SearchPanel({ novelId, focusKey }: { novelId: string; focusKey: number }) {
  const translate = useTexts();
  const [stored, setState] = useSessionStorageState(searchStateKey(novelId), DEFAULT_GLOBAL_SEARCH_STATE);
  // Keeps the same state object between renders until the stored value changes.
  const state = useMemo(() => readSearchState(stored), [stored]);
  const search = useSearch(novelId, state);
  const field = useRef<HTMLInputElement>(null);
  // In a layout effect, because keys that were pressed before the field existed are inserted right afterwards.
  useLayoutEffect(() => {
    // A key of 0 leaves the field alone. Selecting the old query lets the writer type over it.
    if (focusKey) field.current?.select();
  }, [focusKey]);
  // Merges into the state of this render, so two separate calls in one event would lose the first
  // change. Pass fields that change together in one call.
  const change = (changes: Partial<GlobalSearchUiState>) => setState({ ...state, ...changes });
  return (
    <Stack spacing={1.5}>
      <form
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and reload the page.
          event.preventDefault();
          search.searchNow();
        }}
      >
        <SearchField
          inputRef={field}
          label={translate('search.sidebar.inputAria_action')}
          placeholder={translate('search.sidebar.inputPlaceholder')}
          value={state.query}
          onChange={(query) => change({ query })}
        />
      </form>
      <SearchFilters state={state} onChange={change} />
      <SearchOutcome {...search} />
    </Stack>
  );
}

/**
 * The order of the checks matters: a query that is too short hides errors and hits, and an error
 * hides hits. Hits stay visible while a new search runs, because the loading text appears only
 * when there are none.
 */
function SearchOutcome({ results, error, isSearching, isLongEnough }: ReturnType<typeof useSearch>) {
  const text = useTexts('search.sidebar');
  if (!isLongEnough) {
    return (
      <Typography variant="body2" color="text.secondary" sx={{ py: 3, textAlign: 'center' }}>
        {text('placeholder.primary')}
        <br />
        {text('placeholder.secondary')}
      </Typography>
    );
  }
  if (error) return <Alert severity="error">{messageOf(error)}</Alert>;
  if (results && hitsOf(results).length > 0) return <ResultsWithPreview results={results} />;
  return (
    <Typography role="status" variant="body2" color="text.secondary" sx={{ py: 3, textAlign: 'center' }}>
      {text(isSearching ? 'loading' : 'empty')}
    </Typography>
  );
}

/** The hits, and a preview of the selected one. */
function ResultsWithPreview({ results }: { results: EntitySearchResult }) {
  const [selectedKey, setSelectedKey] = useState<string | null>(null);
  // Looked up again in each render, so the preview disappears when new results no longer contain
  // the selected hit.
  const selected = hitsOf(results).find((hit) => searchResultKey(hit) === selectedKey);
  return (
    <>
      <SearchResults results={results} selectedKey={selectedKey} onSelect={setSelectedKey} />
      {selected && (
        <SearchResultPreview key={selectedKey} hit={selected} onClose={() => setSelectedKey(null)} />
      )}
    </>
  );
}
