/*
 * Draws the sidebar: header, search bar, messages and dialogs. The search provider is keyed by the
 * open novel, so switching novels mounts the panel again and drops its local state. One
 * useChatPanel call supplies the header, the thread and the dialogs.
 */
import { Alert, AlertTitle } from '@mui/material';
import { useState } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { ChatSearchBar } from '../search/ChatSearchBar';
import { ChatSearchProvider } from '../search/ChatSearchProvider';
import { ChatThread } from '../thread/ChatThread';
import { CharacterChatDialog } from './CharacterChatDialog';
import { PanelHeader } from './PanelHeader';
import { useChatPanel } from './use-chat-panel';

export interface ChatSidebarProps {
  activeConversationId: string | null;
  /**
   * Also called from an effect in useChatPanel, not just on a click: with null for a new chat, or
   * with the next chat when the active one is detached.
   */
  onSelectConversation: (id: string | null) => void;
}

/** The sidebar for the chats of the open novel. */
export const ChatSidebar = (props: ChatSidebarProps) => (
  <ChatSearchProvider key={useOpenNovelId()}>
    <ChatSidebarPanel {...props} />
  </ChatSearchProvider>
);

function ChatSidebarPanel(props: ChatSidebarProps) {
  // Call this once and hand the result down. The hook holds the new-chat flag and the creation
  // under way, so a second call would have its own copies.
  const panel = useChatPanel(props);
  const translate = useTexts();
  const [isChoosing, setChoosing] = useState(false);
  return (
    <>
      <PanelHeader panel={panel} onChooseCharacter={() => setChoosing(true)} />
      <ChatSearchBar />
      {panel.areAllDetached && (
        <Alert severity="info">
          <AlertTitle>{translate('chat.sidebar.detachedTitle')}</AlertTitle>
          {translate('chat.sidebar.detachedDescription')}
        </Alert>
      )}
      {panel.isLoading ? (
        <LoadingIndicator />
      ) : (
        <ChatThread conversationId={panel.shown?.id ?? null} onEnsureConversation={panel.ensure} />
      )}
      {isChoosing && (
        <CharacterChatDialog
          novelId={panel.novelId}
          onClose={() => setChoosing(false)}
          onCreate={panel.beginWithCharacter}
        />
      )}
      {panel.dialog}
    </>
  );
}
