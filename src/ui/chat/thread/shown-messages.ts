import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import type { ChatMessage } from '#shared/records/chat';
import { chatQueries, type Talk } from '../known-chats';
import { acknowledgeChatStreamRefresh, getChatStreamState, useChatStream } from '../streaming-store';

const nobody: readonly ChatMessage[] = [];
/** Stands for a reply of which nothing was heard yet. */
const TO_COME = 'reply-to-come';

/** What a branch shows: what is stored, and what is being said. */
export function useShownMessages(
  conversationId: string | null,
  branchId: string | null,
  talk: Talk | undefined,
) {
  const isOfBranch = useChatStream(conversationId, (stream) => stream.branchId === branchId);
  const isHeardHere = useChatStream(conversationId, (stream) => stream.isStreaming) ?? false;
  const isUnread = useChatStream(conversationId, (stream) => stream.pendingRefresh) ?? false;
  const endedAt = useChatStream(conversationId, (stream) => stream.endedAt) ?? 0;
  const question = useChatStream(conversationId, (stream) => stream.question);
  const heardId = useChatStream(conversationId, (stream) => stream.streamingMessageId);

  const client = useQueryClient();
  const isRead = isUnread && talk !== undefined && talk.askedAt > endedAt;
  // biome-ignore lint/correctness/useExhaustiveDependencies: an answer that was asked for before the end does not count
  useEffect(() => {
    if (isUnread && !isRead) client.invalidateQueries({ queryKey: chatQueries.talk(conversationId) });
  }, [client, isUnread, isRead, talk?.askedAt, conversationId]);
  useEffect(() => {
    if (isRead && conversationId) acknowledgeChatStreamRefresh({ conversationId });
  }, [isRead, conversationId]);

  const isHere = isOfBranch && (!talk || talk.branchId === branchId);
  const isHeard = isHere && (isHeardHere || (isUnread && !isRead));
  const replyId = isHeard ? (heardId ?? (isHeardHere ? TO_COME : null)) : null;
  /** Another window has asked, or this one before it was loaded anew. What is stored of the reply shows piece by piece. */
  const isHeardElsewhere = !isHeardHere && talk !== undefined && talk.isGenerating && talk.askedAt > endedAt;
  const stored = talk?.messages ?? nobody;
  const messages = useMemo(
    () => (isHeard ? joinReply(stored, question, replyId) : stored),
    [isHeard, stored, question, replyId],
  );
  /** Who asks on before the reply was read still sees it, though the stream then holds the next one. */
  const keepHeard = () => {
    if (!isHeard || !conversationId || !branchId) return;
    const { streamingContent: content, reasoning, toolInvocations } = getChatStreamState(conversationId);
    const heard = { content, metadataJson: { reasoningText: reasoning } };
    client.setQueryData<Talk>(chatQueries.talk(conversationId, branchId), {
      branchId,
      slots: talk?.slots ?? [],
      isGenerating: false,
      askedAt: talk?.askedAt ?? 0,
      messages: messages.map((message) => (message.id === replyId ? { ...message, ...heard } : message)),
      toolInvocations: [
        ...(talk?.toolInvocations ?? []).filter(({ messageId }) => messageId !== replyId),
        ...toolInvocations,
      ],
    });
  };
  /** `replyId` is the message that shows what the stream has; with `isRead` all of them are as they are stored. */
  return {
    messages,
    isStreaming: isHeardHere || isHeardElsewhere,
    isHeardElsewhere,
    replyId,
    isRead: !isHeard,
    keepHeard,
  };
}

/** The program stores the question first, and then the reply as it grows. */
function joinReply(
  stored: readonly ChatMessage[],
  question: ChatMessage | null,
  replyId: string | null,
): readonly ChatMessage[] {
  const reply = stored.find(({ id }) => id === replyId);
  const before = stored.filter((message) => message !== reply);
  const last = before.at(-1);
  const isStored = !question || (last?.role === 'user' && last.content === question.content);
  const said = isStored ? before : [...before, question];
  if (!replyId) return said;
  return [...said, reply ?? emptyReply(replyId, said.at(-1))];
}

function emptyReply(id: string, question: ChatMessage | undefined): ChatMessage {
  const now = new Date().toISOString();
  const { conversationId = '', branchId = '' } = question ?? {};
  const times = { createdAt: now, updatedAt: now };
  return { id, conversationId, branchId, role: 'assistant', content: '', isStale: false, ...times };
}
