import { useCallback, useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatMessage, ChatToolInvocation } from '#shared/records/chat';
import type { ReasoningChunk, TokenUsage } from '#shared/records/generation';
import { Signal } from '#shared/signal';
import { PacedDrawing } from '../kit/paced-drawing';

const emptyStream = {
  branchId: null as string | null,
  isStreaming: false,
  /** The question that is being answered. */
  request: null as ChatSendRequest | null,
  /** The question as a message. Null when the chat contains it already. */
  question: null as ChatMessage | null,
  streamingMessageId: null as string | null,
  streamingContent: '',
  reasoning: '',
  toolInvocations: [] as readonly ChatToolInvocation[],
  usage: null as TokenUsage | null,
  /** Whether the reply has ended and the messages have not been loaded since. */
  pendingRefresh: false,
  /** The time of the end, by `performance.now()`. */
  endedAt: 0,
};

type ChatStreamState = Readonly<typeof emptyStream>;
type OfConversation = { conversationId: string };
type OfMessage = OfConversation & { messageId: string };

/** The replies that are streamed to this window, by chat. They go on while no component shows them. */
const states = new Map<string, ChatStreamState>();
const changed = new Signal<string>();

export const getChatStreamState = (conversationId: string): ChatStreamState =>
  states.get(conversationId) ?? emptyStream;

/** Returns a function that unsubscribes. */
export const subscribeChatStream = (conversationId: string, listener: (state: ChatStreamState) => void) =>
  changed.subscribe((id) => {
    if (id === conversationId) listener(getChatStreamState(id));
  });

/** Reads a value from a chat's stream. The component renders again only when this value changes. */
export function useChatStream<Value>(
  conversationId: string | null,
  read: (state: ChatStreamState) => Value,
): Value | null {
  const subscribe = useCallback(
    (listener: () => void) => (conversationId ? subscribeChatStream(conversationId, listener) : () => {}),
    [conversationId],
  );
  return useSyncExternalStore(subscribe, () =>
    conversationId ? read(getChatStreamState(conversationId)) : null,
  );
}

export function startChatStream(request: ChatSendRequest, question: ChatMessage | null): void {
  const { branchId } = request;
  change(request, { ...emptyStream, branchId, request, question, isStreaming: true });
}

/** Sets the id of the message in which the reply is stored, and what is known of it so far. */
export function beginChatStreamMessage(
  { messageId, ...chat }: OfMessage,
  known: Partial<ChatStreamState> = {},
): void {
  change(chat, { ...known, streamingMessageId: messageId });
}

/** Adds a piece of the reply, or of the reasoning before it. */
export function appendChatStreamChunk(
  { messageId, text, wasAnswer, ...chat }: OfMessage & ReasoningChunk,
  field: 'streamingContent' | 'reasoning' = 'streamingContent',
): void {
  const { streamingContent, [field]: textSoFar } = getChatStreamState(chat.conversationId);
  const shortened = wasAnswer && { streamingContent: streamingContent.slice(0, -text.length) };
  change(chat, { ...shortened, streamingMessageId: messageId, [field]: textSoFar + text }, notifySoon);
}

/**
 * Ends the stream of a request. Its text stays until the messages are loaded again. If another question was asked
 * meanwhile, its stream goes on.
 */
export function completeChatStream(chat: OfConversation, answered: ChatSendRequest): void {
  const { isStreaming, request } = getChatStreamState(chat.conversationId);
  if (isStreaming && request === answered)
    change(chat, { isStreaming: false, pendingRefresh: true, endedAt: performance.now() });
}

/** Clears the stream after the loaded messages contain the reply. `endedAt` stays for data that was requested earlier. */
export function acknowledgeChatStreamRefresh(chat: OfConversation): void {
  const { isStreaming, endedAt } = getChatStreamState(chat.conversationId);
  if (!isStreaming) change(chat, { ...emptyStream, endedAt });
}

function change(
  { conversationId }: OfConversation,
  changes: Partial<ChatStreamState>,
  notify = (id: string) => changed.emit(id),
): void {
  states.set(conversationId, { ...getChatStreamState(conversationId), ...changes });
  notify(conversationId);
}

/** The chats that have new text to draw. */
const waiting = new Set<string>();
const drawing = new PacedDrawing(() => {
  const ids = [...waiting];
  waiting.clear();
  flushSync(() => {
    for (const id of ids) changed.emit(id);
  });
});

function notifySoon(conversationId: string): void {
  waiting.add(conversationId);
  drawing.soon();
}
