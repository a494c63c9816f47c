import { useTranslate } from 'react-admin';
import { useChatActions } from '../chat-actions';
import { useConversationSummaries, useDetachedChats } from '../chat-queries';
import { useLoadWarning } from '../notify-failures';
import { NewChatSplitButton } from '../panel/NewChatSplitButton';
import { ChatConversationList } from './ChatConversationList';

/** The list of all chats. Each one opens in its own window. */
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
