/*
 * Joins the stored and streamed messages of a chat with the model choices, the dialog and the
 * sending of questions into one object that is built anew on each render. `useThreadData` gathers
 * the data first, because `useEditing` takes it as its argument, and `useThread` then adds the
 * editing and the message actions. The shown branch decides which content is loaded, and that
 * content decides which messages are shown and when `untilStored` resolves.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { ChatSendRequest } from '#shared/channels/chat';
import { useTexts } from '../../i18n/use-texts';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useBranchContent, useConversation, useShownBranch } from '../chat-queries';
import { useChatChoices } from '../choices/chat-choices';
import { useConfirmation } from '../confirmation';
import { useAttempt, useLoadWarning } from '../notify-failures';
import { useSendMessage } from '../request-reply';
import { buildMessageActions } from './message-actions';
import type { ScrollAnchor } from './scroll-anchor';
import { useShownMessages } from './shown-messages';
import { useEditing } from './use-editing';

export type ThreadData = ReturnType<typeof useThreadData>;
export type Thread = ReturnType<typeof useThread>;

/** The data of an open chat, and all actions in it. */
export function useThread(conversationId: string | null) {
  const data = useThreadData(conversationId);
  const thread = { ...data, editing: useEditing(data) };
  const latest = useRef(thread);
  latest.current = thread;
  // Built once, so the actions keep their identity across renders. They get the ref instead of the
  // thread, since the thread of the first render would soon be outdated.
  const [messageActions] = useState(() => buildMessageActions(latest));
  return { ...thread, messageActions };
}

function useThreadData(conversationId: string | null) {
  const { data: conversation = null } = useConversation(conversationId);
  const [branchId, selectBranch] = useShownBranch(conversation);
  const { data: branchContent, isLoading, error } = useBranchContent(conversationId, branchId);
  useLoadWarning(error);
  const shown = useShownMessages(conversationId, branchId, branchContent);
  const isLoaded = !conversationId || branchContent !== undefined;
  const choices = useChatChoices(conversation, isLoaded);
  const send = useSendMessage();
  const { ask, dialog } = useConfirmation();
  return {
    ...shown,
    conversationId,
    conversation,
    novelId: useOpenNovelId() ?? conversation?.novelId ?? null,
    branchId,
    branchContent,
    isLoading,
    choices,
    scrollAnchor: useRef<ScrollAnchor>(null),
    /** Resolves when all messages are loaded as they are stored. */
    untilStored: useWaitUntil(shown.areAllStored),
    selectBranch,
    sendMessage(request: ChatSendRequest) {
      // Must come before `send`, while the stream still holds the previous reply.
      shown.keepStreamedReply();
      // Fields of the request win over the chosen options, because they are spread last.
      return send({ ...choices.requestOptions, ...request }, choices.jobOptions, shown.messages);
    },
    ask,
    dialog,
    attempt: useAttempt(),
    translate: useTexts(),
  };
}

/** Returns a function whose promise resolves as soon as the condition is true. */
function useWaitUntil(condition: boolean): () => Promise<void> {
  const waiting = useRef<(() => void)[]>([]);
  const latest = useRef(condition);
  latest.current = condition;
  useEffect(() => {
    // `splice(0)` empties the list, so no promise is kept for the next time the condition becomes
    // true.
    if (condition) for (const resolve of waiting.current.splice(0)) resolve();
  }, [condition]);
  return useCallback(
    () => (latest.current ? Promise.resolve() : new Promise((resolve) => waiting.current.push(resolve))),
    [],
  );
}
