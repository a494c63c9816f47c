import { Editor } from '@tiptap/core';
import {
  createContext,
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from 'react';
import { useLocation } from 'react-router';
import { useFindShortcut } from '../../kit/find/find-scopes';
import { NovelSearch } from './novel-search';
import { searchable, type TextKind } from './searched-text';

const NovelSearchContext = createContext<NovelSearch | null>(null);

interface NovelSearchProviderProps {
  novelId: string;
  children: ReactNode;
  /** Called with true while the writer only steps through matches, whose positions must not be remembered. */
  onBrowsing: (isBrowsing: boolean) => void;
}

/** Provides the search in the manuscript. Ctrl+F opens it while the writer uses the part of the page inside. */
export function NovelSearchProvider({ novelId, children, onBrowsing }: NovelSearchProviderProps) {
  const [search] = useState(() => new NovelSearch(novelId, onBrowsing));
  const root = useFindShortcut(search.openSearch);
  useEffect(() => () => search.dispose(), [search]);
  const { key } = useLocation();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a search belongs to the place at which it was opened
  useLayoutEffect(() => {
    if (search.state.isOpen) search.closeSearch();
  }, [key]);
  /** Closes the search on Escape even if the writer is already typing in the text. */
  const closeFromText = (event: KeyboardEvent) => {
    // An open slash menu in the text takes the key.
    const isInText = (event.target as Element).matches('.ProseMirror:not([aria-activedescendant])');
    if (event.key !== 'Escape' || !isInText || event.nativeEvent.isComposing || !search.state.isOpen) return;
    event.stopPropagation();
    search.closeSearch();
  };
  /** Keeps the page where it is when the search closes, because the writer has started to work there. */
  const stayAtText = ({ target }: FocusEvent) => {
    if (target.matches('.scene .ProseMirror, .scene-subtitle')) search.stayAtMatch();
  };
  return (
    <NovelSearchContext value={search}>
      <div ref={root} onKeyDownCapture={closeFromText} onFocusCapture={stayAtText}>
        {children}
      </div>
    </NovelSearchContext>
  );
}

/** The search; null outside the manuscript. Unlike `useNovelSearch`, it does not render when the search changes. */
export const useOptionalNovelSearch = (): NovelSearch | null => useContext(NovelSearchContext);

/** The search and its matches. Renders again whenever they change. */
export function useNovelSearch() {
  const search = useContext(NovelSearchContext);
  if (!search) throw new Error('useNovelSearch must be used within a NovelSearchProvider');
  const state = useSyncExternalStore(search.subscribe, () => search.state);
  return { search, ...state };
}

const nothing: readonly never[] = [];
const silence = () => () => {};

/** Reads a value from the search; undefined outside the manuscript. Renders again only when this value changes. */
export function useSearchValue<Value>(read: (search: NovelSearch) => Value): Value | undefined {
  const search = useOptionalNovelSearch();
  return useSyncExternalStore(search?.subscribe ?? silence, () => search && read(search)) ?? undefined;
}

/**
 * Adds a text of a scene to the search while it is on the page, and returns its matches. The list stays the same object
 * until they change.
 */
export function useSearchedText(sceneId: string, kind: TextKind, source: Editor | HTMLInputElement | null) {
  const search = useOptionalNovelSearch();
  useLayoutEffect(() => {
    if (!search || !source) return;
    const stop = onEdit(source, search.scheduleRefresh);
    const remove = search.register({ sceneId, kind, ...searchable(source) });
    return () => {
      stop();
      remove();
    };
  }, [search, sceneId, kind, source]);
  return useSearchValue(({ highlightsOf }) => highlightsOf(sceneId, kind)) ?? nothing;
}

function onEdit(source: Editor | HTMLInputElement, listener: () => void): () => void {
  if (!(source instanceof Editor)) {
    source.addEventListener('input', listener);
    return () => source.removeEventListener('input', listener);
  }
  source.on('update', listener);
  return () => void source.off('update', listener);
}
