import { useMemo } from 'react';
import { useTranslate } from 'react-admin';
import type { ChatConversation } from '#shared/records/chat';
import { cancelActiveChatReplyJob } from '../jobs/queue';
import { bridge } from '../kit/bridge';
import { useAttempt } from './attempts';
import { leaveDraft, takeDraft } from './composer/drafts';
import { shownChatTitle } from './conversations';
import { useQuestion } from './question';
import { copyPlace } from './thread/reading-place';

type Named = Pick<ChatConversation, 'id' | 'novelId'> & Parameters<typeof shownChatTitle>[0];

/** What can be done with a whole chat, wherever it is listed. The dialog has to be drawn somewhere. */
export function useChatActions() {
  const translate = useTranslate();
  const attempt = useAttempt();
  const { ask, dialog } = useQuestion();
  const actions = useMemo(
    () => ({
      /** Answers the new chat. */
      async begin(chat: Parameters<typeof bridge.chat.createConversation>[0]) {
        const created = await attempt(() => bridge.chat.createConversation(chat));
        return created?.data;
      },

      rename: ({ id: conversationId }: Pick<Named, 'id'>, title: string) =>
        attempt(() => bridge.chat.updateConversation({ conversationId, data: { title, userRenamed: true } })),

      /** Answers the copy, which is read at the same place. */
      async clone({ id: conversationId }: Pick<Named, 'id'>) {
        const cloned = await attempt(
          () => bridge.chat.cloneConversation({ conversationId }),
          'chat.list.cloneFailed',
        );
        if (cloned) copyPlace(conversationId, cloned.data.conversation.id);
        return cloned?.data.conversation;
      },

      /** True when it is gone. */
      async remove(chat: Named) {
        const { id: conversationId, novelId } = chat;
        const question = {
          text: translate('chat.list.deleteConfirm', { title: shownChatTitle(chat) }),
          yes: translate('chat.list.delete'),
          isGrave: true,
        };
        if (!(await ask(question))) return false;
        // The window may close with its chat, and not with what is written there.
        leaveDraft({ conversationId, novelId });
        const isGone = Boolean(await attempt(() => bridge.chat.deleteConversation({ conversationId })));
        // A question may still wait for its model.
        if (isGone) cancelActiveChatReplyJob(conversationId);
        else takeDraft({ conversationId, novelId });
        return isGone;
      },

      openWindow: ({ id: conversationId }: Pick<Named, 'id'>) =>
        attempt(() => bridge.chat.openDetached({ conversationId })),
    }),
    [ask, attempt, translate],
  );
  return { ...actions, dialog };
}
