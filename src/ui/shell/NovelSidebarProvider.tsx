/*
 * Holds the ids of the active lore entry, note, chat conversation and chat branch, and shares them
 * with their setters through one React context. The ids live in the provider's own state, so they
 * start as null and are lost when it unmounts.
 */
import { createContext, type ReactNode, useContext, useMemo, useState } from 'react';

type NovelSidebarState = ReturnType<typeof useActiveItems>;

/**
 * The default null marks a missing provider, which the hook below turns into an error.
 */
const NovelSidebarContext = createContext<NovelSidebarState | null>(null);

/** Which lore entry, note and chat the novel's sidebar shows. */
export function NovelSidebarProvider({ children }: { children: ReactNode }) {
  return <NovelSidebarContext.Provider value={useActiveItems()}>{children}</NovelSidebarContext.Provider>;
}

function useActiveItems() {
  const [activeLoreEntryId, setActiveLoreEntryId] = useState<string | null>(null);
  const [activeNoteId, setActiveNoteId] = useState<string | null>(null);
  const [activeChatConversationId, setActiveChatConversationId] = useState<string | null>(null);
  const [activeChatBranchId, setActiveChatBranchId] = useState<string | null>(null);
  // State setters keep their identity, so the four ids suffice as dependencies. Consumers get the
  // same object until an id changes.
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
  if (!state) throw new Error('useNovelSidebar must be used within a NovelSidebarProvider');
  return state;
}
