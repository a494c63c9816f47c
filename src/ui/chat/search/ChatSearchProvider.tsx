import { Box } from '@mui/material';
import { createContext, type ReactNode, useContext, useState, useSyncExternalStore } from 'react';
import { useFindShortcut } from '../../kit/find/find-scopes';
import { ChatSearch } from './chat-search';

const ChatSearchContext = createContext<ChatSearch | null>(null);

/** Provides the search for a chat, and lays out its children as a column. */
export function ChatSearchProvider({ children }: { children: ReactNode }) {
  const [search] = useState(() => new ChatSearch());
  const root = useFindShortcut(search.openSearch);
  return (
    <ChatSearchContext value={search}>
      <Box
        ref={root}
        sx={{ display: 'flex', flexDirection: 'column', flexGrow: 1, minWidth: 0, minHeight: 0, gap: 1 }}
      >
        {children}
      </Box>
    </ChatSearchContext>
  );
}

/** The search, without rendering again when it changes. */
export const useChatSearcher = (): ChatSearch => useContext(ChatSearchContext)!;

export function useChatSearch() {
  const search = useChatSearcher();
  return { search, ...useSyncExternalStore(search.subscribe, () => search.state) };
}

/** The search marks in a message. The same object until one of them changes. */
export function useSearchMarks(messageId: string) {
  const search = useChatSearcher();
  return useSyncExternalStore(search.subscribe, () => search.marksOf(messageId));
}
