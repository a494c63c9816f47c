import { partialMatchKey, type QueryClient, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import type {
  ChatBranchSlot,
  ChatConversation,
  ChatConversationSummary,
  ChatMessage,
  ChatToolInvocation,
} from '#shared/records/chat';
import { bridge } from '../kit/bridge';
import { useChange, useChanges, useChangesOfOne, withFields } from '../kit/records/pending-changes';
import { sortChatConversations } from './conversations';
import { reasoningOf } from './message/metadata';
import { useAttempt } from './notify-failures';

/** Queries for chats. `ChatChangeRefresher` keeps their data up to date. */

/** The first part of the keys under which the chats themselves are cached, without their messages. */
export const CHATS_QUERY_KEY = 'chats';

export const chatQueries = {
  /** Without a novel, the key stands for the chats of every novel. */
  conversations: (...novelId: (string | null)[]) => [CHATS_QUERY_KEY, 'ofNovel', ...novelId],
  summaries: [CHATS_QUERY_KEY, 'summaries'],
  conversation: (id: string | null) => [CHATS_QUERY_KEY, 'one', id],
  /** Without a branch, the key stands for all branches of the chat. */
  branchContent: (conversationId: string | null, ...branchId: (string | null)[]) => [
    'chat',
    'branchContent',
    conversationId,
    ...branchId,
  ],
  detached: ['chat', 'detached'],
  selection: ['chat', 'selection'],
  titling: (id: string | null) => ['chat', 'titling', id],
} as const;

/** Everything that one branch of a chat shows. */
export interface BranchContent {
  branchId: string;
  messages: ChatMessage[];
  /** The places where the chat has more than one continuation. */
  slots: ChatBranchSlot[];
  toolInvocations: ChatToolInvocation[];
  /** Whether a model is writing a reply. */
  isGenerating: boolean;
  /** The time of the request, by `performance.now()`. A reply that ended later may be missing. */
  requestedAt: number;
}

async function loadBranchContent(ids: { conversationId: string; branchId: string }): Promise<BranchContent> {
  const requestedAt = performance.now();
  const [messages, slots, toolInvocations, isGenerating] = await Promise.all([
    bridge.chat.listMessages(ids),
    bridge.chat.listBranchSlots(ids),
    bridge.chat.listToolInvocations({ branchId: ids.branchId }),
    bridge.chat.isGenerating(ids),
  ]);
  const hasCalled = new Set(toolInvocations.data.map(({ messageId }) => messageId));
  /** Matches replies without any content. They are stored as soon as the model is asked. */
  const isEmptyReply = (message: ChatMessage) =>
    message.role === 'assistant' &&
    !message.content.trim() &&
    !reasoningOf(message).trim() &&
    !hasCalled.has(message.id);
  return {
    branchId: ids.branchId,
    messages: messages.data.filter((message) => message.role !== 'system' && !isEmptyReply(message)),
    slots: slots.data,
    toolInvocations: toolInvocations.data,
    isGenerating: isGenerating.data,
    requestedAt,
  };
}

/**
 * While another branch of the same chat loads, the previous one stays visible. Only its switches have moved, because the
 * writer may already take the next step.
 */
export function useBranchContent(conversationId: string | null, branchId: string | null) {
  return useQuery({
    queryKey: chatQueries.branchContent(conversationId, branchId),
    queryFn: () => loadBranchContent({ conversationId: conversationId!, branchId: branchId! }),
    enabled: Boolean(conversationId && branchId),
    placeholderData: (shown, query) =>
      shown && query && partialMatchKey(query.queryKey, chatQueries.branchContent(conversationId))
        ? { ...shown, slots: shown.slots.map((slot) => selectIn(slot, branchId!)) }
        : undefined,
  });
}

const selectIn = (slot: ChatBranchSlot, branchId: string): ChatBranchSlot =>
  slot.variantBranchIds.includes(branchId) ? { ...slot, selectedVariantBranchId: branchId } : slot;

export function useConversation(conversationId: string | null) {
  const select = useChangesOfOne<ChatConversation>(CHATS_QUERY_KEY, conversationId);
  return useQuery({
    queryKey: chatQueries.conversation(conversationId),
    queryFn: async () => (await bridge.chat.getConversation({ conversationId: conversationId! })).data,
    select,
    enabled: Boolean(conversationId),
  });
}

/** Updates a chat in all loaded data. */
export function showConversation(client: QueryClient, conversation: ChatConversation): void {
  const { id, novelId } = conversation;
  client.setQueryData(chatQueries.conversation(id), conversation);
  client.setQueryData<ChatConversation[]>(
    chatQueries.conversations(novelId),
    (conversations) =>
      conversations &&
      sortChatConversations([...conversations.filter((other) => other.id !== id), conversation]),
  );
}

/** Returns the branch that a chat shows, and a function that switches to another one. */
export function useShownBranch(conversation: ChatConversation | null) {
  const client = useQueryClient();
  const attempt = useAttempt();
  const changeChats = useChange<ChatConversation[]>(CHATS_QUERY_KEY);
  const { data: branches } = useQuery({
    queryKey: ['chat', 'branches', conversation?.id],
    queryFn: async () => (await bridge.chat.listBranches({ conversationId: conversation!.id })).data,
    enabled: conversation !== null && !conversation.activeBranchId,
  });
  const select = useCallback(
    (branchId: string) =>
      attempt(async () => {
        if (!conversation) return;
        const { id: conversationId } = conversation;
        // The branch may have been cached before the current one began. Then it would offer no way back.
        client.removeQueries({
          queryKey: chatQueries.branchContent(conversationId, branchId),
          type: 'inactive',
        });
        await changeChats(withFields<ChatConversation>(conversationId, { activeBranchId: branchId }), () =>
          bridge.chat.setActiveBranch({ conversationId, branchId }),
        );
      }),
    [attempt, client, changeChats, conversation],
  );
  return [conversation?.activeBranchId ?? branches?.[0]?.id ?? null, select] as const;
}

/** The chats of a novel, newest first. */
export function useConversations(novelId: string | null) {
  const select = useChanges<ChatConversation[]>(CHATS_QUERY_KEY);
  return useQuery({
    queryKey: chatQueries.conversations(novelId),
    queryFn: async () => sortChatConversations((await bridge.chat.listConversations({ novelId })).data),
    select,
    enabled: Boolean(novelId),
  });
}

/** Summaries of the chats of one novel, or of all chats. */
export function useConversationSummaries(novelId?: string) {
  const select = useChanges<ChatConversationSummary[]>(CHATS_QUERY_KEY);
  return useQuery({
    queryKey: [...chatQueries.summaries, novelId],
    queryFn: async () => (await bridge.chat.listConversationSummaries({ novelId })).data,
    select,
  });
}

/** Whether a model is writing the title of the chat. `useSendMessage` and `ChatChangeRefresher` set it. */
export function useIsTitling(conversationId: string | null): boolean {
  const { data } = useQuery({
    queryKey: chatQueries.titling(conversationId),
    queryFn: () => false,
    enabled: false,
    initialData: false,
  });
  return data;
}

/** Reports the shown chats to the program. Their replies go on when the window that asked for them closes. */
export function useReportShownChats(conversationIds: readonly string[]): void {
  const all = conversationIds.join();
  useEffect(() => {
    bridge.chat.setShownChats({ conversationIds: all ? all.split(',') : [] });
    return () => bridge.chat.setShownChats({ conversationIds: [] });
  }, [all]);
}

/** The chats that are open in their own windows. */
export function useDetachedChats(): readonly string[] {
  const { data } = useQuery({
    queryKey: chatQueries.detached,
    queryFn: async () => (await bridge.chat.listDetached()).data,
  });
  return data ?? none;
}

const none: readonly string[] = [];
