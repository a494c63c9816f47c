/*
 * Holds which lore entry, note and chat are open, and shares them through a React context. The
 * provider calls the hook that owns the state, and components below it read and change that state
 * with `useNovelSidebar`. A change of the open novel resets everything, except for the entry and
 * note that the navigation's state asks for.
 */
import { createContext, type ReactNode, useContext, useMemo, useState } from 'react';
import { useLocation } from 'react-router';
import { useOpenNovelId } from './refreshers';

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
  const [activeLoreEntryId, setActiveLoreEntryId] = useState<string | null>(null);
  const [activeNoteId, setActiveNoteId] = useState<string | null>(null);
  const [activeChatConversationId, setActiveChatConversationId] = useState<string | null>(null);
  const [activeChatBranchId, setActiveChatBranchId] = useState<string | null>(null);

  // Another novel starts with nothing open, but for what the way into it names.
  const { state } = useLocation();
  const novelId = useOpenNovelId();
  const [shownNovelId, setShownNovelId] = useState(novelId);
  // Setting state while rendering makes React render this component again before its children, so
  // they don't get the former novel's entries along with the new one. On the second pass both ids
  // are equal and the block is skipped; without `setShownNovelId` the renders would not end.
  // Moving about within one novel keeps what is open, whatever the navigation's state says.
  if (novelId !== shownNovelId) {
    const asked: SidebarRequest = state ?? {};
    setShownNovelId(novelId);
    setActiveLoreEntryId(asked.activeLoreEntryId ?? null);
    setActiveNoteId(asked.activeNoteId ?? null);
    setActiveChatConversationId(null);
    setActiveChatBranchId(null);
  }

  // Consumers render again only when one of the four values changes. The setters keep their
  // identity between renders, so they need no place in the dependencies.
  return useMemo(
    () => ({
      activeLoreEntryId,
      setActiveLoreEntryId,
      activeNoteId,
      setActiveNoteId,
      activeChatConversationId,
      setActiveChatConversationId,
      activeChatBranchId,
      setActiveChatBranchId,
    }),
    [activeLoreEntryId, activeNoteId, activeChatConversationId, activeChatBranchId],
  );
}

export function useNovelSidebar(): NovelSidebarState {
  const state = useContext(NovelSidebarContext);
  // The context's default is null, so a missing provider fails here at once and not later at some
  // property.
  if (!state) throw new Error('useNovelSidebar must be used within a NovelSidebarProvider');
  return state;
}
