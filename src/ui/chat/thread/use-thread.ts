import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslate } from 'react-admin';
import type { ChatSendRequest } from '#shared/channels/chat';
import { useBranchContent, useConversation, useShownBranch } from '../chat-queries';
import { useChatChoices } from '../choices/chat-choices';
import { useConfirmation } from '../confirmation';
import { useAttempt, useLoadWarning } from '../notify-failures';
import { buildMessageActions, type ThreadContext } from './message-actions';
import type { ScrollAnchor } from './scroll-anchor';
import { useShownMessages } from './shown-messages';
import { useEditing } from './use-editing';
import { useSendMessage } from './use-send-message';

export type Thread = ReturnType<typeof useThread>;

/** The data of an open chat, and all actions in it. */
export function useThread(conversationId: string | null) {
  const { data: conversation = null } = useConversation(conversationId);
  const [branchId, selectBranch] = useShownBranch(conversation);
  const { data: branchContent, isLoading, error } = useBranchContent(conversationId, branchId);
  useLoadWarning(error);
  const shown = useShownMessages(conversationId, branchId, branchContent);
  const choices = useChatChoices(conversation, !conversationId || branchContent !== undefined);

  const translate = useTranslate();
  const attempt = useAttempt();
  const send = useSendMessage(conversationId);
  const { ask, dialog } = useConfirmation();
  const scrollAnchor = useRef<ScrollAnchor>(null);
  const sendMessage = (request: ChatSendRequest) => {
    shown.copyStreamedReply();
    return send({ ...choices.requestOptions, ...request }, choices.jobOptions, shown.messages);
  };
  const context = {
    messages: shown.messages,
    untilStored: useWaitUntil(shown.areAllStored),
    slots: branchContent?.slots ?? [],
    scrollAnchor,
    selectBranch,
    sendMessage,
    ask,
    attempt,
    translate,
  };
  const editing = useEditing(branchId, context);
  const threadContext: ThreadContext = { ...context, editing };
  const latest = useRef(threadContext);
  latest.current = threadContext;
  const [messageActions] = useState(() => buildMessageActions(latest));
  return {
    ...shown,
    conversationId,
    conversation,
    branchId,
    branchContent,
    isLoading,
    choices,
    scrollAnchor,
    editing,
    messageActions,
    sendMessage,
    ask,
    attempt,
    translate,
    dialog,
  };
}

/** Returns a function whose promise resolves as soon as the condition is true. */
function useWaitUntil(condition: boolean): () => Promise<void> {
  const waiting = useRef<(() => void)[]>([]);
  const latest = useRef(condition);
  latest.current = condition;
  useEffect(() => {
    if (condition) for (const resolve of waiting.current.splice(0)) resolve();
  }, [condition]);
  return useCallback(
    () => (latest.current ? Promise.resolve() : new Promise((resolve) => waiting.current.push(resolve))),
    [],
  );
}
