import { Box } from '@mui/material';
import { createContext, type ReactNode, useContext, useState, useSyncExternalStore } from 'react';
import { useFindShortcut } from '../../kit/find/find-scopes';
import { ChatSearch } from './chat-search';

const ChatSearchContext = createContext<ChatSearch | null>(null);

/** Find in the chat that is shown within, which also fills its place. */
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

/** The search without rendering when it changes; null where a talk is shown that cannot be searched. */
export const useOptionalChatSearch = (): ChatSearch | null => useContext(ChatSearchContext);

export function useChatSearch() {
  const search = useContext(ChatSearchContext);
  if (!search) throw new Error('useChatSearch must be used within a ChatSearchProvider');
  return { search, ...useSyncExternalStore(search.subscribe, () => search.state) };
}

const silence = () => () => {};

/** What to mark in a message; the same until something changes in it. */
export function useSearchMarks(messageId: string) {
  const search = useOptionalChatSearch();
  return useSyncExternalStore(search?.subscribe ?? silence, () => search?.marksOf(messageId));
}
