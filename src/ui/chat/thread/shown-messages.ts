import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import type { ChatMessage } from '#shared/records/chat';
import { type BranchContent, chatQueries } from '../chat-queries';
import { acknowledgeChatStreamRefresh, getChatStreamState, useChatStream } from '../streaming-store';

const noMessages: readonly ChatMessage[] = [];
/** The id of a reply until its real id is known. */
const PENDING_REPLY_ID = 'reply-to-come';

/** The messages of a branch: the stored ones, and the question and reply that are in progress. */
export function useShownMessages(
  conversationId: string | null,
  branchId: string | null,
  branchContent: BranchContent | undefined,
) {
  // While another branch loads, the messages and the reply still belong to the previous one.
  const shownBranchId = branchContent?.branchId ?? branchId;
  const isStreamOfBranch = useChatStream(conversationId, (stream) => stream.branchId === shownBranchId);
  const isStreamedHere = useChatStream(conversationId, (stream) => stream.isStreaming) ?? false;
  const needsRefresh = useChatStream(conversationId, (stream) => stream.pendingRefresh) ?? false;
  const endedAt = useChatStream(conversationId, (stream) => stream.endedAt) ?? 0;
  const question = useChatStream(conversationId, (stream) => stream.question);
  const streamedId = useChatStream(conversationId, (stream) => stream.streamingMessageId);

  const client = useQueryClient();
  /** Whether the messages were requested after the last reply of this window had ended. Older ones may lack its text. */
  const isUpToDate = branchContent !== undefined && branchContent.requestedAt > endedAt;
  const isAwaitingRefresh = needsRefresh && !isUpToDate;
  const isRefreshed = needsRefresh && isUpToDate;
  // biome-ignore lint/correctness/useExhaustiveDependencies: asks again if the loaded data is older than the end of the reply
  useEffect(() => {
    if (isAwaitingRefresh) client.invalidateQueries({ queryKey: chatQueries.branchContent(conversationId) });
  }, [client, isAwaitingRefresh, branchContent?.requestedAt, conversationId]);
  useEffect(() => {
    if (isRefreshed && conversationId) acknowledgeChatStreamRefresh({ conversationId });
  }, [isRefreshed, conversationId]);

  const isStreamVisible = isStreamOfBranch && (isStreamedHere || isAwaitingRefresh);
  const replyId = isStreamVisible ? (streamedId ?? (isStreamedHere ? PENDING_REPLY_ID : null)) : null;
  /**
   * Whether another window streams the reply, or this one did before a reload. It is shown as far as it is stored. Older
   * data may still say this of the reply that has ended here.
   */
  const isStreamedElsewhere = !isStreamedHere && isUpToDate && branchContent.isGenerating;
  const stored = branchContent?.messages ?? noMessages;
  const messages = useMemo(
    () => (isStreamVisible ? joinReply(stored, question, replyId) : stored),
    [isStreamVisible, stored, question, replyId],
  );
  /** Copies the reply from the stream to the loaded messages. Otherwise it would disappear with the next question. */
  const keepStreamedReply = () => {
    if (!isStreamVisible || !branchContent) return;
    const { streamingContent: content, reasoning, toolInvocations } = getChatStreamState(conversationId!);
    const streamed = { content, metadataJson: { reasoningText: reasoning } };
    const { toolInvocations: earlier } = branchContent;
    client.setQueryData<BranchContent>(chatQueries.branchContent(conversationId, shownBranchId), {
      ...branchContent,
      isGenerating: false,
      messages: messages.map((message) => (message.id === replyId ? { ...message, ...streamed } : message)),
      toolInvocations: [...earlier.filter(({ messageId }) => messageId !== replyId), ...toolInvocations],
    });
  };
  /**
   * `replyId` is the message with the content of the stream. `areAllStored` is false while the stream is shown, or still
   * the previous branch.
   */
  return {
    messages,
    isStreaming: isStreamedHere || isStreamedElsewhere,
    isStreamedElsewhere,
    replyId,
    areAllStored: !isStreamVisible && shownBranchId === branchId,
    keepStreamedReply,
  };
}

/** Adds the question and the reply, as far as the stored messages do not contain them yet. */
function joinReply(
  stored: readonly ChatMessage[],
  question: ChatMessage | null,
  replyId: string | null,
): readonly ChatMessage[] {
  const reply = stored.find(({ id }) => id === replyId);
  const before = stored.filter((message) => message !== reply);
  const last = before.at(-1);
  const isStored = !question || (last?.role === 'user' && last.content === question.content);
  const withQuestion = isStored ? before : [...before, question];
  if (!replyId) return withQuestion;
  return [...withQuestion, reply ?? emptyReply(replyId, withQuestion.at(-1))];
}

function emptyReply(id: string, question: ChatMessage | undefined): ChatMessage {
  const now = new Date().toISOString();
  const { conversationId = '', branchId = '' } = question ?? {};
  const times = { createdAt: now, updatedAt: now };
  return { id, conversationId, branchId, role: 'assistant', content: '', isStale: false, ...times };
}
