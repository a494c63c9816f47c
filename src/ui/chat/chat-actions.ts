import { useMemo } from 'react';
import { useTranslate } from 'react-admin';
import type { ChatConversation } from '#shared/records/chat';
import { cancelActiveChatReplyJob } from '../jobs/queue';
import { bridge } from '../kit/bridge';
import { adoptDraft, moveDraftToNovel } from './composer/drafts';
import { useConfirmation } from './confirmation';
import { shownChatTitle } from './conversations';
import { useAttempt } from './notify-failures';
import { copyScrollPosition } from './thread/scroll-anchor';

type Named = Pick<ChatConversation, 'id' | 'novelId'> & Parameters<typeof shownChatTitle>[0];

/** Actions on a whole chat. The component that uses them must render `dialog`. */
export function useChatActions() {
  const translate = useTranslate();
  const attempt = useAttempt();
  const { ask, dialog } = useConfirmation();
  const actions = useMemo(
    () => ({
      /** Creates a chat. Returns undefined when that fails. */
      async begin(chat: Parameters<typeof bridge.chat.createConversation>[0]) {
        const created = await attempt(() => bridge.chat.createConversation(chat));
        return created?.data;
      },

      rename: ({ id: conversationId }: Pick<Named, 'id'>, title: string) =>
        attempt(() => bridge.chat.updateConversation({ conversationId, data: { title, userRenamed: true } })),

      /** Returns the copy, which opens at the same scroll position. */
      async clone({ id: conversationId }: Pick<Named, 'id'>) {
        const cloned = await attempt(
          () => bridge.chat.cloneConversation({ conversationId }),
          'chat.list.cloneFailed',
        );
        if (cloned) copyScrollPosition(conversationId, cloned.data.conversation.id);
        return cloned?.data.conversation;
      },

      /** Returns whether the chat was deleted. */
      async remove(chat: Named) {
        const { id: conversationId, novelId } = chat;
        const question = {
          text: translate('chat.list.deleteConfirm', { title: shownChatTitle(chat) }),
          yes: translate('chat.list.delete'),
          isDestructive: true,
        };
        if (!(await ask(question))) return false;
        // The chat's window may close with it. The draft is moved first, so that it is not deleted with the chat.
        moveDraftToNovel({ conversationId, novelId });
        const isGone = Boolean(await attempt(() => bridge.chat.deleteConversation({ conversationId })));
        // A question to the deleted chat may still wait in the queue of its model.
        if (isGone) cancelActiveChatReplyJob(conversationId);
        else adoptDraft({ conversationId, novelId });
        return isGone;
      },

      openWindow: ({ id: conversationId }: Pick<Named, 'id'>) =>
        attempt(() => bridge.chat.openDetached({ conversationId })),
    }),
    [ask, attempt, translate],
  );
  return { ...actions, dialog };
}
