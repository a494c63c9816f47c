import { useCallback, useEffect, useState } from 'react';
import { letterOf } from '#shared/keyboard';
import { questionField } from '../../chat/question-field';
import { useNovelSidebar } from '../../kit/frame/NovelSidebarProvider';
import { useUIState } from '../../kit/frame/UIStateProvider';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { isInDialog } from '../../kit/keys/last-place';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { clearPendingChatMerge, readPendingChatMerge } from '../../kit/pending-chat-merge';
import { usePageEvent, useWindowListeners } from '../../kit/window-events';
import { type SidebarTab, tabs } from './tabs';

type Panel = SidebarTab['panel'];

/** The panel that the sidebar shows, and the shortcuts and events that open one. */
export function useSidebarTabs() {
  const { setIsSidebarOpen } = useUIState();
  const [panel, setPanel] = useState<Panel>(tabs[0].panel);
  const [searchFocusKey, setSearchFocusKey] = useState(0);

  const open = useCallback(
    (next: Panel) => {
      setIsSidebarOpen(true);
      setPanel(next);
      if (next !== 'search') return;
      setSearchFocusKey((key) => key + 1);
      // Keys wait for the search field. Otherwise the first letters would be typed into the text.
      focusFieldWhenReady('aside form input');
    },
    [setIsSidebarOpen],
  );
  /** Opens a panel that the writer has chosen. In the chat, the message field gets the focus. */
  const choose = (next: Panel) => {
    open(next);
    if (next === 'chat') focusFieldWhenReady(`aside ${questionField()}`);
  };
  useWindowListeners({
    keydown(event) {
      const isSearch = (event.ctrlKey || event.metaKey) && event.shiftKey && letterOf(event) === 'f';
      if (!isSearch || isInDialog()) return false;
      open('search');
      return true;
    },
  });
  return { panel, open, choose, searchFocusKey };
}

/**
 * Opens the chat panel when a chat becomes active or returns from its own window. It is a component, so that a click on
 * a note or an entry does not render the whole sidebar again.
 */
export function OpenChatListener({ open }: { open: (panel: Panel) => void }) {
  const { activeChatConversationId, setActiveChatConversationId } = useNovelSidebar();
  const novelId = useOpenNovelId();

  useEffect(() => {
    if (activeChatConversationId) open('chat');
  }, [activeChatConversationId, open]);

  const takeMergedChat = useCallback(() => {
    const merge = novelId ? readPendingChatMerge() : null;
    if (!merge || merge.novelId !== novelId) return;
    clearPendingChatMerge();
    open('chat');
    setActiveChatConversationId(merge.conversationId);
  }, [novelId, open, setActiveChatConversationId]);

  useEffect(takeMergedChat, [takeMergedChat]);
  usePageEvent('chat:pending-merge', takeMergedChat);
  return null;
}
