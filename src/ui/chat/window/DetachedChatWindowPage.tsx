/*
 * Builds the page of a window that holds a single chat. The novel editor's provider surrounds
 * everything, so that the title bar can read the novel's name from it, and the providers for
 * saving and searching sit closer to the chat. Beneath them, useChatWindow supplies the chat, the
 * list of chats and the actions, and its result decides whether the page shows a loading sign, the
 * thread or a notice that the chat is missing.
 */
import { Box, GlobalStyles, Typography } from '@mui/material';
import type { ReactNode } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import {
  LoreChangeRefresher,
  NoteChangeRefresher,
  NovelStructureRefresher,
} from '../../kit/records/refreshers';
import { SavingStatusProvider } from '../../kit/saving/SavingStatusProvider';
import { NovelEditorProvider } from '../../novel/NovelEditorProvider';
import { ConversationSelect } from '../panel/ConversationSelect';
import { NewChatSplitButton } from '../panel/NewChatSplitButton';
import { ChatSearchBar } from '../search/ChatSearchBar';
import { ChatSearchProvider } from '../search/ChatSearchProvider';
import { ChatThread } from '../thread/ChatThread';
import { ChatWindowBar } from './ChatWindowBar';
import { useChatWindow } from './use-chat-window';

/** The page of a window that shows a single chat, with the dialogs that other areas add. */
export const DetachedChatWindowPage = ({ children }: { children: ReactNode }) => (
  <NovelEditorProvider>
    <LoreChangeRefresher />
    <NoteChangeRefresher />
    <NovelStructureRefresher />
    <GlobalStyles styles={{ html: { overflow: 'hidden', scrollbarGutter: 'auto' } }} />
    <Box
      component="main"
      id="main-content"
      sx={{
        // Less than in the sidebar, which has more above its chats.
        '--around-question': '360px',
        display: 'flex',
        height: '100vh',
        boxSizing: 'border-box',
        pt: '70px',
        px: 2,
        pb: 2,
      }}
    >
      <SavingStatusProvider>
        <ChatSearchProvider>
          <DetachedChatWindow />
        </ChatSearchProvider>
        {children}
      </SavingStatusProvider>
    </Box>
  </NovelEditorProvider>
);

/**
 * Separate from the page so that it renders beneath the providers. A hook called in the page
 * itself would not see the contexts that the page provides.
 */
function DetachedChatWindow() {
  // Called once and handed down. Another call would run its effects again, such as the one that
  // focuses the question field.
  const chatWindow = useChatWindow();
  // The address can name the novel before the chat has loaded. The row with the chat list then
  // shows already, with nothing selected.
  const { novelId, conversation, conversations } = chatWindow;
  return (
    <>
      <ChatWindowBar chatWindow={chatWindow} />
      {novelId && (
        <Box sx={{ display: 'flex', alignItems: 'end', gap: 1, pt: 1 }}>
          <NewChatSplitButton onCreateStandard={chatWindow.begin} />
          <ConversationSelect
            conversations={conversations}
            selectedId={conversation?.id ?? null}
            onSelect={chatWindow.choose}
          />
        </Box>
      )}
      <ChatSearchBar />
      {chatWindow.isLoading ? (
        <LoadingIndicator />
      ) : conversation ? (
        <ChatThread conversationId={conversation.id} />
      ) : (
        <ChatMissing />
      )}
      {chatWindow.dialog}
    </>
  );
}

/**
 * Appears when loading has ended without a conversation. If the address names a novel, the chat
 * list above stays, so that the writer can choose another chat.
 */
function ChatMissing() {
  const translate = useTexts();
  return (
    <Box sx={{ m: 'auto', textAlign: 'center' }}>
      <Typography variant="h6" component="p">
        {translate('chat.window.missingTitle')}
      </Typography>
      <Typography color="text.secondary">{translate('chat.window.missingDescription')}</Typography>
    </Box>
  );
}
