/*
 * Loads the conversation summaries without a novel filter and hands them to the shared list, where
 * a click on a row and its window button lead to the same opener. That opener also goes to
 * useChatActions, whose begin, clone and remove serve the buttons. The dialog it returns must be
 * rendered beside the list.
 */
import { useTexts } from '../../i18n/use-texts';
import { useChatActions, useOpenWindow } from '../chat-actions';
import { useConversationSummaries } from '../chat-queries';
import { useLoadWarning } from '../notify-failures';
import { NewChatSplitButton } from '../panel/NewChatSplitButton';
import { ChatConversationList } from './ChatConversationList';

/** The list of all chats. Each one opens in its own window. */
export function AllChatsPage() {
  const translate = useTexts();
  const { data: chats = [], isLoading, error } = useConversationSummaries();
  useLoadWarning(error);
  const openWindow = useOpenWindow();
  const { begin, clone, remove, dialog } = useChatActions(openWindow);
  return (
    <>
      <ChatConversationList
        subtitle={translate('chat.list.globalSubtitle')}
        conversations={chats}
        isLoading={isLoading}
        error={error}
        showNovelName
        onConversationClick={openWindow}
        onOpenDetached={openWindow}
        onCloneConversation={clone}
        onDeleteConversation={remove}
      >
        <NewChatSplitButton onCreateStandard={() => begin({})} />
      </ChatConversationList>
      {dialog}
    </>
  );
}
