import { createContext, type ReactNode, useCallback, useContext, useMemo, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import { afterKeys } from '../keys/key-queue';
import { useOpenNovelId } from '../records/refreshers';

type NovelSidebarState = ReturnType<typeof useActiveItems>;

const NovelSidebarContext = createContext<NovelSidebarState | null>(null);

/** What the state of a navigation to another novel may ask for. */
export interface SidebarRequest {
  activeLoreEntryId?: string;
  activeNoteId?: string;
}

/** Which lore entry, note and chat the novel's sidebar shows. */
export function NovelSidebarProvider({ children }: { children: ReactNode }) {
  return <NovelSidebarContext.Provider value={useActiveItems()}>{children}</NovelSidebarContext.Provider>;
}

function useActiveItems() {
  const [activeLoreEntryId, setActiveLoreEntryId, openLoreEntry] = useCard();
  const [activeNoteId, setActiveNoteId, openNote] = useCard();
  const [activeChatConversationId, setActiveChatConversationId] = useState<string | null>(null);
  const [activeChatBranchId, setActiveChatBranchId] = useState<string | null>(null);

  // Another novel starts with nothing open, but for what the way into it names.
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
    // What is made late is not shown in the novel that the writer has opened meanwhile.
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

/** Which entry or note has its card on the page. The last function is for whoever is not drawing it. */
function useCard() {
  const [id, setId] = useState<string | null>(null);
  const open = useCallback((next: string | null) => afterKeys(() => setId(next)), []);
  return [id, setId, open] as const;
}

export function useNovelSidebar(): NovelSidebarState {
  const state = useContext(NovelSidebarContext);
  if (!state) throw new Error('useNovelSidebar must be used within a NovelSidebarProvider');
  return state;
}
