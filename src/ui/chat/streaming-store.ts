import { useCallback, useSyncExternalStore } from 'react';
import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatMessage, ChatToolInvocation } from '#shared/records/chat';
import type { TokenUsage } from '#shared/records/generation';

/**
 * The replies that are streamed to this window, at most one for each chat. They go on while no component shows them.
 */

export interface ChatStreamState {
  readonly conversationId: string;
  readonly branchId: string | null;
  readonly isStreaming: boolean;
  /** The question that is being answered. */
  readonly request: ChatSendRequest | null;
  /** The question as a message. Null when the chat contains it already. */
  readonly question: ChatMessage | null;
  readonly streamingMessageId: string | null;
  readonly streamingContent: string;
  readonly reasoning: string;
  readonly toolInvocations: readonly ChatToolInvocation[];
  readonly usage: TokenUsage | null;
  /** Whether the reply has ended and the messages have not been loaded since. */
  readonly pendingRefresh: boolean;
  /** The time of the end, by `performance.now()`. */
  readonly endedAt: number;
}

const emptyStream = {
  branchId: null,
  isStreaming: false,
  request: null,
  question: null,
  streamingMessageId: null,
  streamingContent: '',
  reasoning: '',
  toolInvocations: [],
  usage: null,
  pendingRefresh: false,
  endedAt: 0,
} satisfies Omit<ChatStreamState, 'conversationId'>;

type Listener = (state: ChatStreamState) => void;
type Change = (state: ChatStreamState) => Partial<ChatStreamState>;
type OfConversation = Pick<ChatStreamState, 'conversationId'>;
type OfMessage = OfConversation & { messageId: string };

const states = new Map<string, ChatStreamState>();
const listeners = new Map<string, Set<Listener>>();

export function getChatStreamState(conversationId: string): ChatStreamState {
  const state = states.get(conversationId) ?? { conversationId, ...emptyStream };
  states.set(conversationId, state);
  return state;
}

/** Returns a function that unsubscribes. */
export function subscribeChatStream(conversationId: string, listener: Listener): () => void {
  const all = listeners.get(conversationId) ?? new Set();
  listeners.set(conversationId, all.add(listener));
  return () => {
    all.delete(listener);
    if (all.size === 0) listeners.delete(conversationId);
  };
}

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
  const { conversationId, branchId } = request;
  change({ conversationId }, () => ({ ...emptyStream, branchId, request, question, isStreaming: true }));
}

/** Sets the id of the message in which the reply is stored. */
export function beginChatStreamMessage({ messageId, ...chat }: OfMessage): void {
  change(chat, () => ({ streamingMessageId: messageId }));
}

export function appendChatStreamChunk({ messageId, text, ...chat }: OfMessage & { text: string }): void {
  const next = ({ streamingContent }: ChatStreamState) => ({
    streamingMessageId: messageId,
    streamingContent: streamingContent + text,
  });
  change(chat, next, notifyInNextFrame);
}

export function appendChatStreamReasoning({ messageId, text, ...chat }: OfMessage & { text: string }): void {
  const next = ({ reasoning }: ChatStreamState) => ({
    streamingMessageId: messageId,
    reasoning: reasoning + text,
  });
  change(chat, next, notifyInNextFrame);
}

/** Adds a tool call, or updates it when it is known already. */
export function noteChatStreamTool({
  invocation,
  ...chat
}: OfConversation & { invocation: ChatToolInvocation }): void {
  change(chat, ({ toolInvocations }) => {
    const known = toolInvocations.find(({ id }) => id === invocation.id);
    const next = known && { ...invocation, createdAt: known.createdAt };
    return {
      streamingMessageId: invocation.messageId,
      toolInvocations: next
        ? toolInvocations.map((other) => (other === known ? next : other))
        : [...toolInvocations, invocation],
    };
  });
}

export function noteChatStreamUsage({ usage, ...chat }: OfConversation & { usage: TokenUsage }): void {
  change(chat, () => ({ usage }));
}

/**
 * Ends the stream of a request. Its text stays until the messages are loaded again. If another question was asked
 * meanwhile, its stream goes on.
 */
export function completeChatStream({ conversationId }: OfConversation, answered: ChatSendRequest): void {
  change({ conversationId }, ({ isStreaming, request }) =>
    isStreaming && request === answered
      ? { isStreaming: false, pendingRefresh: true, endedAt: performance.now() }
      : {},
  );
}

/** Clears the stream after the loaded messages contain the reply. */
export function acknowledgeChatStreamRefresh(chat: OfConversation): void {
  change(chat, ({ isStreaming, endedAt }) => (isStreaming ? {} : { ...emptyStream, endedAt }));
}

function change({ conversationId }: OfConversation, next: Change, tellOfIt = notify): void {
  const before = getChatStreamState(conversationId);
  const after = { ...before, ...next(before) };
  const fields = Object.keys(after) as (keyof ChatStreamState)[];
  if (fields.every((field) => before[field] === after[field])) return;
  states.set(conversationId, after);
  tellOfIt(conversationId);
}

function notify(conversationId: string): void {
  const state = getChatStreamState(conversationId);
  for (const listener of [...(listeners.get(conversationId) ?? [])]) listener(state);
}

/** The chats whose listeners will be called in the next frame. */
const waitingForFrame = new Set<string>();

/** Calls the listeners once per frame. Text may arrive faster than the page can draw it. */
function notifyInNextFrame(conversationId: string): void {
  if (waitingForFrame.has(conversationId)) return;
  waitingForFrame.add(conversationId);
  requestAnimationFrame(() => {
    waitingForFrame.delete(conversationId);
    notify(conversationId);
  });
}
