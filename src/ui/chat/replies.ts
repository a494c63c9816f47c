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

/** How a reply ended: as a whole, because the writer had enough of it, or with a failure. */
export type ReplyEnd = 'whole' | 'stopped' | Error;

/** Asks, and lets the streaming store hear the reply, whether a view shows it or not. */
export function askInChat(job: AiJobStartOptions<ChatSendRequest>): Promise<ReplyEnd> {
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
          startChatStream(request, newQuestion(request));
        },
        onData: (chunk) => appendChatStreamChunk({ ...chat, ...chunk }),
        onReasoning: (chunk) => appendChatStreamReasoning({ ...chat, ...chunk }),
        onTool: ({ tool, messageId }) =>
          noteChatStreamTool({
            ...chat,
            invocation: toInvocation(tool, { messageId, branchId: asked.branchId }),
          }),
        onUsage: ({ usage }) => noteChatStreamUsage({ ...chat, usage }),
        onComplete: () => end('whole'),
        onError: end,
        onCancel: () => end('stopped'),
      },
    });
    // Its turn may come after this page is gone.
    if (newQuestion(asked) && isWaiting(jobId)) bridge.chat.keepQuestion(asked).catch(() => undefined);
  });
}

/** What was written until now is stored before the program answers anything that is asked after this. */
export function stopReply(conversationId: string): void {
  // Another window may have asked.
  if (!cancelActiveChatReplyJob(conversationId)) bridge.chat.abort({ conversationId });
}

/** Whether a question that nobody has answered has come to stand in its chat, or the writer has deleted the chat. */
export async function isSettled({ conversationId, branchId, text }: ChatSendRequest): Promise<boolean> {
  const [{ data }, chat] = await Promise.all([
    bridge.chat.listMessages({ conversationId, branchId }),
    bridge.chat.getConversation({ conversationId }),
  ]);
  return !chat.data || data.findLast(({ role }) => role === 'user')?.content === text.trim();
}

/** What the chat shows of a question before it is stored. One that is answered anew stands there already. */
function newQuestion(request: ChatSendRequest): ChatMessage | null {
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
