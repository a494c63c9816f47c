import { Box } from '@mui/material';
import { createContext, type ReactNode, useContext, useMemo, useState, useSyncExternalStore } from 'react';
import { useFindShortcut } from '../../kit/find/find-scopes';
import type { MarksByBlock } from '../message/markdown-plugins';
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

/** The search marks in a message. They are compared as text, so that only messages with other marks render again. */
export function useSearchMarks(messageId: string): MarksByBlock {
  const search = useChatSearcher();
  const marks = useSyncExternalStore(search.subscribe, () => JSON.stringify(search.marksOf(messageId)));
  return useMemo(() => JSON.parse(marks), [marks]);
}
