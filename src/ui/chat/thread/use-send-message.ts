import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { useTranslate } from 'react-admin';
import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatConversation, ChatMessage } from '#shared/records/chat';
import type { AiJobStartOptions } from '../../jobs/start-jobs';
import { chatQueries } from '../chat-queries';
import { DEFAULT_CHAT_TITLE, shownChatTitle } from '../conversations';
import { useWarning } from '../notify-failures';
import { isSettled, requestReply } from '../request-reply';
import { getChatStreamState } from '../streaming-store';

const isUntitled = ({ kind, title, userRenamed }: ChatConversation) =>
  kind === 'standard' && title === DEFAULT_CHAT_TITLE && !userRenamed;

/** The labels of the model in the list of jobs. */
type ModelLabels = Omit<AiJobStartOptions<unknown>, 'payload' | 'source'>;

/**
 * Sends a question and notifies the writer of errors. Resolves when the reply has ended, with false if the question was
 * not stored in the chat.
 */
export function useSendMessage(shownConversationId: string | null) {
  const shown = useRef<string | null>(null);
  useEffect(() => {
    shown.current = shownConversationId;
    return () => {
      shown.current = null;
    };
  }, [shownConversationId]);
  const client = useQueryClient();
  const warn = useWarning();
  const translate = useTranslate();
  return async (request: ChatSendRequest, model: ModelLabels, before: readonly ChatMessage[]) => {
    const { conversationId } = request;
    const findChat = () =>
      client.getQueryData<ChatConversation>(chatQueries.conversation(conversationId)) ?? null;
    const chat = findChat();
    const label = chat
      ? `${translate('chat.sidebar.conversationLabel')}: ${shownChatTitle(chat)}`
      : translate('chat.window.titleFallback');
    const source = {
      kind: 'chat_reply',
      label,
      novelId: chat?.novelId ?? null,
      conversationId,
      question: request.text.trim(),
    } as const;
    const isFirst = before.every(({ role }) => role !== 'user');

    const end = await requestReply({ ...model, payload: request, source });
    if (end === 'complete') {
      const hasAnswer = getChatStreamState(conversationId).streamingContent.trim() !== '';
      const answered = findChat();
      if (isFirst && hasAnswer && answered && isUntitled(answered))
        client.setQueryData(chatQueries.titling(conversationId), true);
      return true;
    }
    const isStored = await isSettled(request).catch(() => true);
    // If the question is stored and visible, the chat shows the error below it.
    if (end instanceof Error && !(isStored && shown.current === conversationId)) warn('chat.sendError', end);
    return isStored;
  };
}
