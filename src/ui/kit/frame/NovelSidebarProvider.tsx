import { type ReactNode, useMemo } from 'react';
import { useLocation, useNavigationType } from 'react-router';
import { afterEarlierKeys } from '../keys/key-queue';
import { useOpenNovelId } from '../open-novel-id';
import { createRequiredContext } from '../required-context';
import { Store, useStore } from '../store';

const noCard = { activeLoreEntryId: null, activeNoteId: null };
const emptySidebar = { ...noCard, activeChatConversationId: null };
type OpenItems = Record<keyof typeof emptySidebar, string | null>;

/** The entry or note to open after a navigation to another novel, in the state of that navigation. */
export type SidebarRequest = Partial<Pick<OpenItems, 'activeLoreEntryId' | 'activeNoteId'>>;

/** The ids of the lore entry, note and chat that are open in the sidebar of a novel, with functions that change them. */
function createSidebar(request: SidebarRequest | null) {
  const setter = (name: keyof OpenItems) => (id: string | null) =>
    sidebar.set({ ...sidebar.read(), [name]: id });
  /**
   * Opens or closes a card after earlier keys, which may still be typed in the one that is open. Only one card is open at a
   * time, since all have the same place.
   */
  const opener = (name: keyof SidebarRequest) => (id: string | null) =>
    afterEarlierKeys(() => sidebar.set({ ...sidebar.read(), ...(id && noCard), [name]: id }));
  const setters = {
    setActiveLoreEntryId: opener('activeLoreEntryId'),
    setActiveNoteId: opener('activeNoteId'),
    setActiveChatConversationId: setter('activeChatConversationId'),
  };
  const sidebar = new Store<OpenItems & typeof setters>({ ...emptySidebar, ...request, ...setters });
  return sidebar;
}

const [SidebarContext, useSidebar] = createRequiredContext<ReturnType<typeof createSidebar>>(
  'useNovelSidebar must be used within a NovelSidebarProvider',
);

/** Provides each novel with a sidebar of its own. A record that is created late does not open in the next novel. */
export function NovelSidebarProvider({ children }: { children: ReactNode }) {
  const { state } = useLocation();
  // The browser keeps the state of each address. Without this, a reload would open a card that the writer has closed.
  const request = useNavigationType() === 'POP' ? null : state;
  const novelId = useOpenNovelId();
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a navigation to another novel may ask for an item
  const sidebar = useMemo(() => createSidebar(request), [novelId]);
  return <SidebarContext value={sidebar}>{children}</SidebarContext>;
}

export const useNovelSidebar = () => useStore(useSidebar());
