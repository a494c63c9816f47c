import type { Editor } from '@tiptap/core';
import {
  createContext,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from 'react';
import { useFindShortcut } from '../../kit/find/find-scopes';
import { NovelSearch } from './novel-search';
import { type SearchedText, searchable, type TextKind } from './searched-text';

const NovelSearchContext = createContext<NovelSearch | null>(null);

interface NovelSearchProviderProps {
  novelId?: string;
  children: ReactNode;
  /** False while the writer only looks through matches. */
  onViewPositionPersistenceChange?: (mayBeSaved: boolean) => void;
}

/** Find in the manuscript: Ctrl+F belongs to it while the writer is in the part of the page that it surrounds. */
export function NovelSearchProvider(props: NovelSearchProviderProps) {
  const { novelId, children, onViewPositionPersistenceChange: onChange } = props;
  const [search] = useState(() => new NovelSearch(novelId, (isBrowsing) => onChange?.(!isBrowsing)));
  const root = useFindShortcut(search.openSearch);
  useEffect(() => () => search.dispose(), [search]);
  /** Also for who has gone on to write at a match. */
  const closeFromText = (event: KeyboardEvent) => {
    // While the text offers something to choose, the key puts that away.
    const isInText = (event.target as Element).matches('.ProseMirror:not([aria-activedescendant])');
    if (event.key !== 'Escape' || !isInText || event.nativeEvent.isComposing || !search.state.isOpen) return;
    event.stopPropagation();
    search.closeSearch();
  };
  return (
    <NovelSearchContext value={search}>
      <div ref={root} onKeyDownCapture={closeFromText}>
        {children}
      </div>
    </NovelSearchContext>
  );
}

/** The search without rendering when it changes; null outside the manuscript. */
export const useOptionalNovelSearch = (): NovelSearch | null => useContext(NovelSearchContext);

/** The search and what it has found; renders again whenever that changes. */
export function useNovelSearch() {
  const search = useContext(NovelSearchContext);
  if (!search) throw new Error('useNovelSearch must be used within a NovelSearchProvider');
  const state = useSyncExternalStore(search.subscribe, () => search.state);
  return { search, ...state };
}

const nothing: readonly never[] = [];
const silence = () => () => {};

/** The matches in one text of a scene; the same list until something changes in that text. */
export function useSearchHighlights(sceneId: string, kind: TextKind) {
  const search = useOptionalNovelSearch();
  return useSyncExternalStore(
    search?.subscribe ?? silence,
    () => search?.highlightsOf(sceneId, kind) ?? nothing,
  );
}

/** Whether the writer looks for something in the summaries too. */
export function useSummariesSearched(): boolean {
  const search = useOptionalNovelSearch();
  return useSyncExternalStore(search?.subscribe ?? silence, () =>
    Boolean(search?.state.isOpen && search.state.searchSummaries),
  );
}

/** Has a text of a scene searched while it is on the page. */
export function useSearchedText(
  { sceneId, kind }: Pick<SearchedText, 'sceneId' | 'kind'>,
  source: Editor | HTMLInputElement | null,
) {
  const search = useOptionalNovelSearch();
  useLayoutEffect(
    () => (source ? search?.register({ sceneId, kind, ...searchable(source) }) : undefined),
    [search, sceneId, kind, source],
  );
}
