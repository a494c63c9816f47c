import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslate } from 'react-admin';
import type { ChatSendRequest } from '#shared/channels/chat';
import { useAttempt, useLoadWarning } from '../attempts';
import { useChatChoices } from '../choices/chat-choices';
import { useConversation, useShownBranch, useTalk } from '../known-chats';
import type { ThreadActions } from '../message/thread-actions';
import { useQuestion } from '../question';
import { useAsking } from './asking';
import { buildChanges, type OpenTalk } from './changes';
import { useEditing } from './editing';
import type { ReadingPlace } from './reading-place';
import { useShownMessages } from './shown-messages';

export type Thread = ReturnType<typeof useThread>;

/** A chat as it is shown, and everything that can happen in it. */
export function useThread(conversationId: string | null) {
  const { data: conversation = null } = useConversation(conversationId);
  const [branchId, selectBranch] = useShownBranch(conversation);
  const { data: talk, isLoading, error } = useTalk(conversationId, branchId);
  useLoadWarning(error);
  const shown = useShownMessages(conversationId, branchId, talk);
  const choices = useChatChoices(conversation, !conversationId || talk !== undefined);

  const translate = useTranslate();
  const attempt = useAttempt();
  const askIn = useAsking(conversationId);
  const { ask, dialog } = useQuestion();
  const place = useRef<ReadingPlace>(null);
  const say = (request: ChatSendRequest) => {
    shown.keepHeard();
    return askIn({ ...choices.asked, ...request }, choices.job, shown.messages);
  };
  const talkNow = {
    messages: shown.messages,
    untilRead: useWaitFor(shown.isRead),
    slots: talk?.slots ?? [],
    place,
    selectBranch,
    say,
    ask,
    attempt,
    translate,
  };
  const editing = useEditing(branchId, talkNow);
  const openTalk: OpenTalk = { ...talkNow, editing };
  const latest = useRef(openTalk);
  latest.current = openTalk;
  const [changes] = useState(() => buildChanges(latest));
  const isBusy = shown.isStreaming || editing.session !== null;
  return {
    ...shown,
    conversationId,
    conversation,
    branchId,
    talk,
    isLoading,
    choices,
    place,
    editing,
    changes,
    actions: useActions(changes, isBusy, choices.isPromptMissing),
    say,
    ask,
    attempt,
    translate,
    dialog,
  };
}

/** Gives what resolves as soon as something holds. */
function useWaitFor(holds: boolean): () => Promise<void> {
  const waiting = useRef<(() => void)[]>([]);
  const latest = useRef(holds);
  latest.current = holds;
  useEffect(() => {
    if (holds) for (const goOn of waiting.current.splice(0)) goOn();
  }, [holds]);
  return useCallback(
    () => (latest.current ? Promise.resolve() : new Promise((goOn) => waiting.current.push(goOn))),
    [],
  );
}

function useActions(
  changes: ReturnType<typeof buildChanges>,
  isBusy: boolean,
  requiresPromptSelection: boolean,
): ThreadActions {
  return useMemo(() => {
    const { edit: onEdit, deleteFrom: onDelete, regenerate: onRegenerate } = changes;
    return { onEdit, onDelete, onRegenerate, isBusy, requiresPromptSelection };
  }, [changes, isBusy, requiresPromptSelection]);
}
