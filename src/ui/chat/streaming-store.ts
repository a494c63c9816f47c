import { useCallback, useSyncExternalStore } from 'react';
import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatMessage, ChatToolInvocation } from '#shared/records/chat';
import type { TokenUsage } from '#shared/records/generation';

/**
 * The replies that this window hears being written, one in each chat at the most. They go on while no view shows
 * them, and a view that comes later shows them at once.
 */

export interface ChatStreamState {
  readonly conversationId: string;
  readonly branchId: string | null;
  readonly isStreaming: boolean;
  /** What is answered. */
  readonly request: ChatSendRequest | null;
  /** What the writer has just said. None when the chat holds the question already. */
  readonly question: ChatMessage | null;
  readonly streamingMessageId: string | null;
  readonly streamingContent: string;
  readonly reasoning: string;
  readonly toolInvocations: readonly ChatToolInvocation[];
  readonly usage: TokenUsage | null;
  /** The reply is over, and the chat has not been read since. */
  readonly pendingRefresh: boolean;
  /** When it ended, by the page's own clock. */
  readonly endedAt: number;
}

const nothingYet = {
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
  const state = states.get(conversationId) ?? { conversationId, ...nothingYet };
  states.set(conversationId, state);
  return state;
}

/** Returns what ends the listening. */
export function subscribeChatStream(conversationId: string, listener: Listener): () => void {
  const all = listeners.get(conversationId) ?? new Set();
  listeners.set(conversationId, all.add(listener));
  return () => {
    all.delete(listener);
    if (all.size === 0) listeners.delete(conversationId);
  };
}

/** One thing of a chat's reply; renders again only when that changes. */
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
  change({ conversationId }, () => ({ ...nothingYet, branchId, request, question, isStreaming: true }));
}

/** The first thing that is heard of a reply names its message. */
export function beginChatStreamMessage({ messageId, ...chat }: OfMessage): void {
  change(chat, () => ({ streamingMessageId: messageId }));
}

export function appendChatStreamChunk({ messageId, text, ...chat }: OfMessage & { text: string }): void {
  const next = ({ streamingContent }: ChatStreamState) => ({
    streamingMessageId: messageId,
    streamingContent: streamingContent + text,
  });
  change(chat, next, tellWithNextFrame);
}

export function appendChatStreamReasoning({ messageId, text, ...chat }: OfMessage & { text: string }): void {
  const next = ({ reasoning }: ChatStreamState) => ({
    streamingMessageId: messageId,
    reasoning: reasoning + text,
  });
  change(chat, next, tellWithNextFrame);
}

/** What is known anew of a tool's call takes the place of what was known. */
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
 * What there is of the reply stays in sight until the chat was read again. By then something else may have been asked,
 * which goes on.
 */
export function completeChatStream({ conversationId }: OfConversation, answered: ChatSendRequest): void {
  change({ conversationId }, ({ isStreaming, request }) =>
    isStreaming && request === answered
      ? { isStreaming: false, pendingRefresh: true, endedAt: performance.now() }
      : {},
  );
}

/** The chat that is shown holds all that came of the reply. */
export function acknowledgeChatStreamRefresh(chat: OfConversation): void {
  change(chat, ({ isStreaming, endedAt }) => (isStreaming ? {} : { ...nothingYet, endedAt }));
}

function change({ conversationId }: OfConversation, next: Change, tellOfIt = tell): void {
  const before = getChatStreamState(conversationId);
  const after = { ...before, ...next(before) };
  const fields = Object.keys(after) as (keyof ChatStreamState)[];
  if (fields.every((field) => before[field] === after[field])) return;
  states.set(conversationId, after);
  tellOfIt(conversationId);
}

function tell(conversationId: string): void {
  const state = getChatStreamState(conversationId);
  for (const listener of [...(listeners.get(conversationId) ?? [])]) listener(state);
}

/** The chats of which the next frame has something to tell. */
const grown = new Set<string>();

/** A long text may grow faster than the page can draw it, and the writer goes on in between. */
function tellWithNextFrame(conversationId: string): void {
  if (grown.has(conversationId)) return;
  grown.add(conversationId);
  requestAnimationFrame(() => {
    grown.delete(conversationId);
    tell(conversationId);
  });
}
