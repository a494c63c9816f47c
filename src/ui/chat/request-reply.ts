import { useQueryClient } from '@tanstack/react-query';
import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatConversation, ChatMessage, ChatMessageMetadata } from '#shared/records/chat';
import { DEFAULT_CHAT_TITLE } from '#shared/records/chat-defaults';
import { useTexts } from '../i18n/use-texts';
import { cancelActiveChatReplyJob, isWaiting } from '../jobs/queue';
import { type AiJobStartOptions, startChatReplyJob } from '../jobs/start-jobs';
import { bridge } from '../kit/bridge';
import { chatQueries } from './chat-queries';
import { shownChatTitle } from './conversations';
import { useWarning } from './notify-failures';
import {
  appendChatStreamChunk,
  beginChatStreamMessage,
  completeChatStream,
  getChatStreamState,
  startChatStream,
} from './streaming-store';

/** The labels of the model in the list of jobs. */
type ModelLabels = Omit<AiJobStartOptions<unknown>, 'payload' | 'source'>;

/** The end of a reply: complete, stopped by the writer, or an error. */
type ReplyEnd = 'complete' | 'stopped' | Error;

/**
 * Sends a question and notifies the writer of errors. Resolves when the reply has ended, with false if the question was
 * not stored in the chat.
 */
export function useSendMessage() {
  const client = useQueryClient();
  const warn = useWarning();
  const translate = useTexts();
  return async (request: ChatSendRequest, model: ModelLabels, before: readonly ChatMessage[]) => {
    const { conversationId } = request;
    const findChat = () => client.getQueryData<ChatConversation>(chatQueries.conversation(conversationId));
    const chat = findChat();
    const source = {
      kind: 'chat_reply',
      label: chat
        ? `${translate('chat.sidebar.conversationLabel')}: ${shownChatTitle(chat)}`
        : translate('chat.window.titleFallback'),
      novelId: chat?.novelId ?? null,
      conversationId,
      question: request.text.trim(),
    } as const;
    const isFirst = before.every(({ role }) => role !== 'user');

    const end = await requestReply({ ...model, payload: request, source });
    if (end === 'complete') {
      const hasAnswer = getChatStreamState(conversationId).streamingContent.trim() !== '';
      const { kind, title, userRenamed } = findChat() ?? {};
      if (isFirst && hasAnswer && kind === 'standard' && title === DEFAULT_CHAT_TITLE && !userRenamed)
        client.setQueryData(chatQueries.titling(conversationId), true);
      return true;
    }
    // If this cannot be found out, the question is not restored. The writer might send it twice.
    const isStored = await isSettled(request, before).catch(() => true);
    // If the question is stored and visible, the chat shows the error below it.
    const isShown = document.querySelector(`[data-chat="${CSS.escape(conversationId)}"]`) !== null;
    if (end instanceof Error && !(isStored && isShown)) warn('chat.sendError', end);
    return isStored;
  };
}

/** Sends a question. The streaming store receives the reply, even if no component shows it. */
export function requestReply(job: AiJobStartOptions<ChatSendRequest>): Promise<ReplyEnd> {
  const { conversationId } = job.payload;
  const chat = { conversationId };
  // An edited question can be asked again while another reply is still being written.
  stopReply(conversationId);
  return new Promise((resolve) => {
    let currentRequest = job.payload;
    let isStoredWhileWaiting = false;
    const end = (replyEnd: ReplyEnd) => {
      completeChatStream(chat, currentRequest);
      resolve(replyEnd);
    };
    const { jobId } = startChatReplyJob({
      ...job,
      callbacks: {
        onRequest: (request) => {
          currentRequest = request;
          startChatStream(request, buildQuestion(request));
        },
        onData: (chunk) => appendChatStreamChunk({ ...chat, ...chunk }),
        onReasoning: (chunk) => appendChatStreamChunk({ ...chat, ...chunk }, 'reasoning'),
        async onTool({ messageId }) {
          const { data: toolInvocations } = await bridge.chat.listToolInvocations({ messageId });
          // The writer may have asked another question while these were loading.
          if (getChatStreamState(conversationId).request === currentRequest)
            beginChatStreamMessage({ ...chat, messageId }, { toolInvocations });
        },
        onUsage: ({ messageId, usage }) => beginChatStreamMessage({ ...chat, messageId }, { usage }),
        onComplete: () => end('complete'),
        onError: end,
        onCancel: () => end('stopped'),
      },
      waitForReady: () => (isStoredWhileWaiting ? requireUnanswered(currentRequest) : undefined),
    });
    // The page may close before the job starts, so the program stores the question now. If that fails, the job still
    // sends it.
    if (buildQuestion(currentRequest) && isWaiting(jobId))
      bridge.chat.storeWaitingQuestion(currentRequest).then(
        () => {
          isStoredWhileWaiting = true;
        },
        () => undefined,
      );
  });
}

/** Cancels the job of a waiting question that was asked again in another window. Otherwise it would be asked twice. */
async function requireUnanswered({ conversationId, branchId, text }: ChatSendRequest): Promise<void> {
  const { data } = await bridge.chat.listMessages({ conversationId, branchId });
  const last = data.at(-1);
  if (last?.role !== 'user' || last.content !== text.trim())
    throw new DOMException('The question was asked again in another window.', 'AbortError');
}

/** Stops the reply of a chat. The text so far is stored before the program handles any later request. */
export function stopReply(conversationId: string): void {
  // The reply may belong to another window, whose jobs are not listed here.
  if (!cancelActiveChatReplyJob(conversationId)) bridge.chat.abort({ conversationId });
}

/** Whether nothing is left to restore: the question is stored in its chat, or the chat was deleted. */
async function isSettled(request: ChatSendRequest, before: readonly ChatMessage[]): Promise<boolean> {
  const { conversationId, text, sourceAssistantMessageId } = request;
  const { data: chat } = await bridge.chat.getConversation({ conversationId });
  if (!chat) return true;
  // A new answer that fails is deleted with its branch. The chat then shows another one.
  const branchId = (sourceAssistantMessageId && chat.activeBranchId) || request.branchId;
  const { data } = await bridge.chat.listMessages({ conversationId, branchId });
  const questions = data.filter(({ role }) => role === 'user');
  const earlierIds = new Set(before.map(({ id }) => id));
  // The writer may have asked another question since. An earlier one may have had the same text.
  return questions.some(
    (question) =>
      question.content === text.trim() && (question === questions.at(-1) || !earlierIds.has(question.id)),
  );
}

/** The question as the chat shows it until it is stored. Null for a repeated question, which is stored already. */
function buildQuestion(request: ChatSendRequest): ChatMessage | null {
  const { conversationId, branchId, text, sourceAssistantMessageId, sourceUserMessageId } = request;
  if (sourceAssistantMessageId) return null;
  const now = new Date().toISOString();
  const metadataJson: ChatMessageMetadata | null = sourceUserMessageId
    ? { edited: { editedAt: now, kind: 'regenerated', sourceMessageId: sourceUserMessageId } }
    : null;
  return {
    id: `temp-user-${Date.now()}`,
    conversationId,
    branchId,
    role: 'user',
    content: text.trim(),
    metadataJson,
    isStale: false,
    createdAt: now,
    updatedAt: now,
  };
}
