import { flushSync } from 'react-dom';
import type { ChatConversation } from '#shared/records/chat';
import { useTexts } from '../i18n/use-texts';
import { cancelActiveChatReplyJob } from '../jobs/queue';
import { bridge } from '../kit/bridge';
import { focusAfterDeletion } from '../kit/keys/focus-after-deletion';
import { focusFieldWhenReady } from '../kit/keys/focus-new-field';
import { holdKeys } from '../kit/keys/key-queue';
import { returnToPlace } from '../kit/keys/last-place';
import { newRow, useChange, withFields, without } from '../kit/records/pending-changes';
import { CHATS_QUERY_KEY } from './chat-queries';
import { adoptDraft, moveDraftToNovel } from './composer/drafts';
import { useConfirmation } from './confirmation';
import { shownChatTitle } from './conversations';
import { useAttempt } from './notify-failures';
import { questionField } from './question-field';
import { copyScrollPosition } from './thread/scroll-anchor';

type ListedChat = Pick<ChatConversation, 'id' | 'novelId'> & Parameters<typeof shownChatTitle>[0];

/**
 * Actions on a whole chat. `show` is called with each new chat and copy. The component that uses them must render
 * `dialog`.
 */
export function useChatActions(show: (chat: Pick<ListedChat, 'id' | 'novelId'>) => unknown) {
  const translate = useTexts();
  const attempt = useAttempt();
  const changeChats = useChange<ListedChat[]>(CHATS_QUERY_KEY);
  const { ask, dialog } = useConfirmation();
  return {
    dialog,

    /** Creates a chat. Returns undefined when that fails. */
    async begin(chat: Parameters<typeof bridge.chat.createConversation>[0]) {
      const created = await attempt(() => bridge.chat.createConversation(chat));
      if (created) await show(created.data.conversation);
      return created?.data;
    },

    rename: ({ id: conversationId }: Pick<ListedChat, 'id'>, title: string) =>
      attempt(() => {
        const data = { title, userRenamed: true };
        return changeChats(withFields<ListedChat>(conversationId, data), () =>
          bridge.chat.updateConversation({ conversationId, data }),
        );
      }),

    /** The copy is listed at once, and shown at the same scroll position when the program has copied the messages. */
    async clone(chat: ListedChat) {
      const { id: conversationId, title, characterName } = chat;
      // A chat with a character always has the character's name.
      const copyTitle = characterName ? title : translate('system.copyOf', { title: shownChatTitle(chat) });
      const copy = { ...chat, ...newRow(), title: copyTitle };
      // Lists of other novels do not contain the chat, and get no copy. Others may contain it already.
      const withCopy = (chats: ListedChat[]) =>
        chats.some(({ id }) => id === conversationId)
          ? [copy, ...without<ListedChat>(copy.id)(chats)]
          : chats;
      const cloned = await attempt(
        () =>
          changeChats(withCopy, () =>
            bridge.chat.cloneConversation({ conversationId, id: copy.id, title: copy.title }),
          ),
        'chat.list.cloneFailed',
      );
      if (!cloned) return;
      copyScrollPosition(conversationId, copy.id);
      await show(copy);
    },

    /** Deletes the chat if the writer confirms that. `closeChat` is called first, and may show another chat. */
    async remove(chat: ListedChat, closeChat?: () => void) {
      const { id: conversationId, novelId } = chat;
      const question = {
        text: translate('chat.list.deleteConfirm', { title: shownChatTitle(chat) }),
        yes: translate('chat.list.delete'),
        isDestructive: true,
      };
      if (!(await ask(question))) return;
      // The dialog has returned the focus to the button that opened it, which may disappear with its row.
      focusAfterDeletion();
      // The chat's window may close with it. The draft is moved first, so that it is not deleted with the chat.
      moveDraftToNovel({ conversationId, novelId });
      flushSync(() => closeChat?.());
      // Without a chat, the button that deletes is disabled.
      returnToPlace();
      const removed = await attempt(() =>
        changeChats(without(conversationId), () => bridge.chat.deleteConversation({ conversationId })),
      );
      // A question to the deleted chat may still wait in the queue of its model.
      if (removed) cancelActiveChatReplyJob(conversationId);
      // The chat is still there and shown, so it gets its draft back. After `closeChat`, the next chat has taken it.
      else if (!closeChat) adoptDraft({ conversationId, novelId });
    },
  };
}

/**
 * Takes the writer to the question field of a chat that is being created in the sidebar. Their first letters wait for it,
 * even if they click elsewhere before the program has answered.
 */
export async function typeInNewChat<Created extends { conversation: ChatConversation }>(
  creation: Promise<Created | undefined>,
) {
  const keys = holdKeys('field');
  const created = await creation;
  if (created) focusFieldWhenReady(`aside ${questionField(created.conversation.id)}`, keys);
  else keys.end();
  return created;
}

/** Returns a function that opens a chat in its own window. */
export function useOpenWindow() {
  const attempt = useAttempt();
  return ({ id }: Pick<ListedChat, 'id'>) => attempt(() => bridge.chat.openDetached({ conversationId: id }));
}
