import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { useLocation } from 'react-router';
import { Signal } from '#shared/signal';
import { afterKeys } from '../keys/key-queue';
import { useOpenNovelId } from '../open-novel-id';

type NovelSidebarState = ReturnType<typeof useActiveItems>;

/**
 * Holds the state for `useNovelSidebar`. If the context held it itself, React would search the whole manuscript for
 * users of the context at every click on a note or an entry.
 */
class SidebarStore {
  private readonly changed = new Signal();
  readonly subscribe = this.changed.subscribe;

  constructor(private state: NovelSidebarState) {}

  readonly get = () => this.state;

  set(state: NovelSidebarState) {
    this.state = state;
    this.changed.emit();
  }
}

const SidebarContext = createContext<SidebarStore | null>(null);

/** The entry or note to open after a navigation to another novel, in the state of that navigation. */
export interface SidebarRequest {
  activeLoreEntryId?: string;
  activeNoteId?: string;
}

/** Provides the ids of the lore entry, note and chat that are open in the sidebar. */
export function NovelSidebarProvider({ children }: { children: ReactNode }) {
  const items = useActiveItems();
  const [store] = useState(() => new SidebarStore(items));
  useLayoutEffect(() => store.set(items), [store, items]);
  return <SidebarContext value={store}>{children}</SidebarContext>;
}

function useActiveItems() {
  const [activeLoreEntryId, setActiveLoreEntryId, openLoreEntry] = useCard();
  const [activeNoteId, setActiveNoteId, openNote] = useCard();
  const [activeChatConversationId, setActiveChatConversationId] = useState<string | null>(null);
  const [activeChatBranchId, setActiveChatBranchId] = useState<string | null>(null);

  // Another novel was opened. Nothing is open in its sidebar, except what the navigation asks for.
  const { state } = useLocation();
  const novelId = useOpenNovelId();
  const [shownNovelId, setShownNovelId] = useState(novelId);
  if (novelId !== shownNovelId) {
    const asked: SidebarRequest = state ?? {};
    setShownNovelId(novelId);
    setActiveLoreEntryId(asked.activeLoreEntryId ?? null);
    setActiveNoteId(asked.activeNoteId ?? null);
    setActiveChatConversationId(null);
    setActiveChatBranchId(null);
  }

  const latestNovelId = useRef(novelId);
  latestNovelId.current = novelId;
  const setters = useMemo(() => {
    // A record may be created slowly while the writer opens another novel. It must not be shown there.
    const inThisNovel = (set: (id: string | null) => void) => (id: string | null) => {
      if (latestNovelId.current === novelId) set(id);
    };
    return {
      setActiveLoreEntryId: inThisNovel(openLoreEntry),
      setActiveNoteId: inThisNovel(openNote),
      setActiveChatConversationId: inThisNovel(setActiveChatConversationId),
      setActiveChatBranchId: inThisNovel(setActiveChatBranchId),
    };
  }, [novelId, openLoreEntry, openNote]);
  return useMemo(
    () => ({ activeLoreEntryId, activeNoteId, activeChatConversationId, activeChatBranchId, ...setters }),
    [activeLoreEntryId, activeNoteId, activeChatConversationId, activeChatBranchId, setters],
  );
}

/** The id of an open entry or note, its setter for use while rendering, and one that waits for earlier keys. */
function useCard() {
  const [id, setId] = useState<string | null>(null);
  const open = useCallback((next: string | null) => afterKeys(() => setId(next)), []);
  return [id, setId, open] as const;
}

export function useNovelSidebar(): NovelSidebarState {
  const store = useContext(SidebarContext);
  if (!store) throw new Error('useNovelSidebar must be used within a NovelSidebarProvider');
  return useSyncExternalStore(store.subscribe, store.get);
}
