import { useTranslate } from 'react-admin';
import { useLoadWarning } from '../attempts';
import { useChatActions } from '../chat-actions';
import { useConversationSummaries, useDetachedChats } from '../known-chats';
import { NewChatSplitButton } from '../panel/NewChatSplitButton';
import { ChatConversationList } from './ChatConversationList';

/** The chats of all novels, and of none. Each opens in a window of its own. */
export function AllChatsPage() {
  const translate = useTranslate();
  const { data: chats = [], isLoading, error } = useConversationSummaries();
  useLoadWarning(error);
  const { begin, clone, remove, openWindow, dialog } = useChatActions();
  const beginChat = async () => {
    const created = await begin({});
    if (created) await openWindow(created.conversation);
  };
  return (
    <>
      <ChatConversationList
        subtitle={translate('chat.list.globalSubtitle')}
        conversations={chats}
        isLoading={isLoading}
        detachedConversationIds={useDetachedChats()}
        showNovelName
        onConversationClick={openWindow}
        onOpenDetached={openWindow}
        onCloneConversation={async (chat) => {
          const copy = await clone(chat);
          if (copy) await openWindow(copy);
        }}
        onDeleteConversation={remove}
      >
        <NewChatSplitButton onCreateStandard={beginChat} />
      </ChatConversationList>
      {dialog}
    </>
  );
}
