import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatMessage, ChatMessageMetadata } from '#shared/records/chat';
import { bridge } from '../shell/bridge';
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

/** By the chat, what ends the hearing of its reply. */
const hearing = new Map<string, (end: ReplyEnd) => void>();

/** Asks, and lets the streaming store hear the reply, whether a view shows it or not. */
export function askInChat(request: ChatSendRequest): Promise<ReplyEnd> {
  const { conversationId, branchId } = request;
  const chat = { conversationId };
  hearing.get(conversationId)?.('stopped');
  startChatStream({ conversationId, branchId, question: newQuestion(request) });
  return new Promise((resolve) => {
    const end = (how: ReplyEnd) => {
      stopHearing();
      hearing.delete(conversationId);
      completeChatStream({ ...chat, failure: how instanceof Error ? { error: how, request } : null });
      resolve(how);
    };
    const stopHearing = bridge.chat.sendMessage(request, {
      onData: (chunk) => appendChatStreamChunk({ ...chat, ...chunk }),
      onReasoning: (chunk) => appendChatStreamReasoning({ ...chat, ...chunk }),
      onTool: ({ tool, messageId }) =>
        noteChatStreamTool({ ...chat, invocation: toInvocation(tool, { messageId, branchId }) }),
      onUsage: ({ usage }) => noteChatStreamUsage({ ...chat, usage }),
      onComplete: () => end('whole'),
      onError: end,
    });
    hearing.set(conversationId, end);
  });
}

/** What was written until now is stored before the program answers anything that is asked after this. */
export function stopReply(conversationId: string): void {
  bridge.chat.abort({ conversationId });
  hearing.get(conversationId)?.('stopped');
}

/** Whether a question has come to stand in its chat, though nobody has answered it. */
export async function isInChat({ conversationId, branchId, text }: ChatSendRequest): Promise<boolean> {
  const { data } = await bridge.chat.listMessages({ conversationId, branchId });
  return data.findLast(({ role }) => role === 'user')?.content === text.trim();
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
