import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatMessage, ChatMessageMetadata } from '#shared/records/chat';
import { bridge } from '../shell/bridge';
import {
  abortChatStream,
  appendChatStreamChunk,
  appendChatStreamReasoning,
  completeChatStream,
  noteChatStreamTool,
  noteChatStreamUsage,
  startChatStream,
} from './streaming-store';
import { toInvocation } from './tool-calls';

/** What the page hears of the reply in each chat ends here. */
const hearing = new Map<string, () => void>();

interface Answered {
  onComplete?: () => void;
  onError: (error: Error) => void;
}

/** Asks, and lets the streaming store hear the reply, whether a view shows it or not. */
export function askInChat(request: ChatSendRequest, { onComplete, onError }: Answered): void {
  const { conversationId, branchId } = request;
  const chat = { conversationId };
  hearing.get(conversationId)?.();
  startChatStream({ conversationId, branchId, question: newQuestion(request) });
  const stopHearing = bridge.chat.sendMessage(request, {
    onData: (chunk) => appendChatStreamChunk({ ...chat, ...chunk }),
    onReasoning: (chunk) => appendChatStreamReasoning({ ...chat, ...chunk }),
    onTool: ({ tool, messageId }) =>
      noteChatStreamTool({ ...chat, invocation: toInvocation(tool, { messageId, branchId }) }),
    onUsage: ({ usage }) => noteChatStreamUsage({ ...chat, usage }),
    onComplete: () => {
      completeChatStream(chat);
      onComplete?.();
    },
    onError: (error) => {
      completeChatStream(chat);
      onError(error);
    },
  });
  hearing.set(conversationId, stopHearing);
}

/** What was written until now is stored before the program answers anything that is asked after this. */
export function stopReply(conversationId: string): void {
  hearing.get(conversationId)?.();
  bridge.chat.abort({ conversationId });
  abortChatStream({ conversationId });
}

/** What the chat shows of a question before it is stored. An answer that is written anew has its question already. */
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
