import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { useTranslate } from 'react-admin';
import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatConversation, ChatMessage } from '#shared/records/chat';
import type { AiJobStartOptions } from '../../jobs/start-jobs';
import { useWarning } from '../attempts';
import { DEFAULT_CHAT_TITLE, shownChatTitle } from '../conversations';
import { chatQueries } from '../known-chats';
import { askInChat, isSettled } from '../replies';
import { getChatStreamState } from '../streaming-store';

const isUntitled = ({ kind, title, userRenamed }: ChatConversation) =>
  kind === 'standard' && title === DEFAULT_CHAT_TITLE && !userRenamed;

/** What the list of jobs says of the model that answers. */
export type ModelOfReply = Omit<AiJobStartOptions<unknown>, 'payload' | 'source'>;

/**
 * Asks in a chat, and tells the writer what went wrong. Resolves when the reply is over: false if the question has
 * not come to stand in the chat.
 */
export function useAsking(shownConversationId: string | null) {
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
  return async (request: ChatSendRequest, model: ModelOfReply, before: readonly ChatMessage[]) => {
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

    const end = await askInChat({ ...model, payload: request, source });
    if (end === 'whole') {
      const hasAnswer = getChatStreamState(conversationId).streamingContent.trim() !== '';
      const answered = findChat();
      if (isFirst && hasAnswer && answered && isUntitled(answered))
        client.setQueryData(chatQueries.titling(conversationId), true);
      return true;
    }
    const isStored = await isSettled(request).catch(() => true);
    // Beside its question the chat says itself why there is no answer.
    if (end instanceof Error && !(isStored && shown.current === conversationId)) warn('chat.sendError', end);
    return isStored;
  };
}
