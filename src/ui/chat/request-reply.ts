import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatMessage, ChatMessageMetadata } from '#shared/records/chat';
import { cancelActiveChatReplyJob, isWaiting } from '../jobs/queue';
import { type AiJobStartOptions, startChatReplyJob } from '../jobs/start-jobs';
import { bridge } from '../kit/bridge';
import {
  appendChatStreamChunk,
  appendChatStreamReasoning,
  completeChatStream,
  noteChatStreamTool,
  noteChatStreamUsage,
  startChatStream,
} from './streaming-store';
import { toInvocation } from './tool-calls';

/** The end of a reply: complete, stopped by the writer, or an error. */
type ReplyEnd = 'complete' | 'stopped' | Error;

/** Sends a question. The streaming store receives the reply, even if no component shows it. */
export function requestReply(job: AiJobStartOptions<ChatSendRequest>): Promise<ReplyEnd> {
  const { conversationId } = job.payload;
  const chat = { conversationId };
  stopReply(conversationId);
  return new Promise((resolve) => {
    let asked = job.payload;
    const end = (how: ReplyEnd) => {
      completeChatStream(chat, asked);
      resolve(how);
    };
    const { jobId } = startChatReplyJob({
      ...job,
      callbacks: {
        onRequest: (request) => {
          asked = request;
          startChatStream(request, buildQuestion(request));
        },
        onData: (chunk) => appendChatStreamChunk({ ...chat, ...chunk }),
        onReasoning: (chunk) => appendChatStreamReasoning({ ...chat, ...chunk }),
        onTool: ({ tool, messageId }) =>
          noteChatStreamTool({
            ...chat,
            invocation: toInvocation(tool, { messageId, branchId: asked.branchId }),
          }),
        onUsage: ({ usage }) => noteChatStreamUsage({ ...chat, usage }),
        onComplete: () => end('complete'),
        onError: end,
        onCancel: () => end('stopped'),
      },
    });
    // The job may start only after this page has closed. So the program stores the question now.
    if (buildQuestion(asked) && isWaiting(jobId)) bridge.chat.keepQuestion(asked).catch(() => undefined);
  });
}

/** Stops the reply of a chat. The text so far is stored before the program handles any later request. */
export function stopReply(conversationId: string): void {
  // The reply may belong to another window, whose jobs are not listed here.
  if (!cancelActiveChatReplyJob(conversationId)) bridge.chat.abort({ conversationId });
}

/** Whether nothing is left to restore: the question is stored in its chat, or the chat was deleted. */
export async function isSettled({ conversationId, branchId, text }: ChatSendRequest): Promise<boolean> {
  const [{ data }, chat] = await Promise.all([
    bridge.chat.listMessages({ conversationId, branchId }),
    bridge.chat.getConversation({ conversationId }),
  ]);
  return !chat.data || data.findLast(({ role }) => role === 'user')?.content === text.trim();
}

/** The question as the chat shows it until it is stored. Null for a repeated question, which is stored already. */
function buildQuestion(request: ChatSendRequest): ChatMessage | null {
  const { conversationId, branchId, text, sourceAssistantMessageId, sourceUserMessageId, isRetry } = request;
  if (sourceAssistantMessageId || isRetry) return null;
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
