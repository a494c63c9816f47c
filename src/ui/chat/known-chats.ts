import { type QueryClient, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import type { ChatBranchSlot, ChatConversation, ChatMessage, ChatToolInvocation } from '#shared/records/chat';
import { bridge } from '../kit/bridge';
import { useAttempt } from './attempts';
import { sortChatConversations } from './conversations';
import { reasoningOf } from './message/metadata';

/** What the pages know of the chats. `ChatChangeRefresher` keeps it true. */

export const chatQueries = {
  conversations: (novelId: string | null) => ['chat', 'conversations', novelId],
  summaries: ['chat', 'summaries'],
  conversation: (id: string | null) => ['chat', 'conversation', id],
  talk: (conversationId: string | null, ...branchId: (string | null)[]) => [
    'chat',
    'talk',
    conversationId,
    ...branchId,
  ],
  detached: ['chat', 'detached'],
  selection: ['chat', 'selection'],
  titling: (id: string | null) => ['chat', 'titling', id],
} as const;

/** What one branch of a chat shows. */
export interface Talk {
  branchId: string;
  messages: ChatMessage[];
  /** Where it has gone on in more than one way. */
  slots: ChatBranchSlot[];
  toolInvocations: ChatToolInvocation[];
  /** A model is answering. */
  isGenerating: boolean;
  /** When the page asked for it, by its own clock. */
  askedAt: number;
}

async function readTalk(place: { conversationId: string; branchId: string }): Promise<Talk> {
  const askedAt = performance.now();
  const [messages, slots, toolInvocations, isGenerating] = await Promise.all([
    bridge.chat.listMessages(place),
    bridge.chat.listBranchSlots(place),
    bridge.chat.listToolInvocations({ branchId: place.branchId }),
    bridge.chat.isGenerating(place),
  ]);
  const hasCalled = new Set(toolInvocations.data.map(({ messageId }) => messageId));
  /** A reply is stored before anything has come of it. */
  const isToCome = (message: ChatMessage) =>
    message.role === 'assistant' &&
    !message.content.trim() &&
    !reasoningOf(message).trim() &&
    !hasCalled.has(message.id);
  return {
    branchId: place.branchId,
    messages: messages.data.filter((message) => message.role !== 'system' && !isToCome(message)),
    slots: slots.data,
    toolInvocations: toolInvocations.data,
    isGenerating: isGenerating.data,
    askedAt,
  };
}

/** Another branch of the same chat takes the place of the one that is shown when it is there as a whole. */
export function useTalk(conversationId: string | null, branchId: string | null) {
  return useQuery({
    queryKey: chatQueries.talk(conversationId, branchId),
    queryFn: () => readTalk({ conversationId: conversationId!, branchId: branchId! }),
    enabled: Boolean(conversationId && branchId),
    placeholderData: (shown, query) => (query?.queryKey[2] === conversationId ? shown : undefined),
  });
}

export function useConversation(conversationId: string | null) {
  return useQuery({
    queryKey: chatQueries.conversation(conversationId),
    queryFn: async () => (await bridge.chat.getConversation({ conversationId: conversationId! })).data,
    enabled: Boolean(conversationId),
  });
}

/** To which branch of a chat the writer has gone, until the program has answered: what it tells of before is late. */
const choices = new Map<string, { branchId: string }>();

/** Shows a chat as it is now, wherever the page shows it. */
export function showConversation(client: QueryClient, told: ChatConversation): void {
  const { id, novelId } = told;
  const conversation = { ...told, activeBranchId: choices.get(id)?.branchId ?? told.activeBranchId };
  client.setQueryData(chatQueries.conversation(id), conversation);
  client.setQueryData<ChatConversation[]>(
    chatQueries.conversations(novelId),
    (known) => known && sortChatConversations([...known.filter((other) => other.id !== id), conversation]),
  );
}

/** The branch that a chat shows, and how another one takes its place. */
export function useShownBranch(conversation: ChatConversation | null) {
  const client = useQueryClient();
  const attempt = useAttempt();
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
        const choice = { branchId };
        choices.set(conversationId, choice);
        // What is remembered of it may not know of branches that were made since, nor have the way back.
        client.removeQueries({ queryKey: chatQueries.talk(conversationId, branchId), type: 'inactive' });
        showConversation(client, conversation);
        const isLatest = () => choices.get(conversationId) === choice;
        try {
          const { data } = await bridge.chat.setActiveBranch({ conversationId, branchId });
          if (!isLatest()) return;
          choices.delete(conversationId);
          showConversation(client, data);
        } finally {
          if (isLatest()) choices.delete(conversationId);
        }
      }),
    [attempt, client, conversation],
  );
  return [conversation?.activeBranchId ?? branches?.[0]?.id ?? null, select] as const;
}

/** The chats of a novel, in the order of their lists. */
export function useConversations(novelId: string | null) {
  return useQuery<ChatConversation[]>({
    queryKey: chatQueries.conversations(novelId),
    queryFn: async () => sortChatConversations((await bridge.chat.listConversations({ novelId })).data),
    enabled: Boolean(novelId),
  });
}

/** The lists of chats on their pages: of one novel, or without one of all. */
export function useConversationSummaries(novelId?: string) {
  return useQuery({
    queryKey: [...chatQueries.summaries, novelId],
    queryFn: async () => (await bridge.chat.listConversationSummaries({ novelId })).data,
  });
}

/** A model is looking for the title of the chat. */
export function useIsTitling(conversationId: string | null): boolean {
  const { data } = useQuery({
    queryKey: chatQueries.titling(conversationId),
    queryFn: () => false,
    enabled: false,
    initialData: false,
  });
  return data;
}

/** Tells the program whose replies are read here: they go on when the window that asked for them closes. */
export function useReading(conversationIds: readonly string[]): void {
  const all = conversationIds.join();
  useEffect(() => {
    bridge.chat?.read({ conversationIds: all ? all.split(',') : [] });
    return () => bridge.chat?.read({ conversationIds: [] });
  }, [all]);
}

/** The chats that have a window of their own. */
export function useDetachedChats(): readonly string[] {
  const { data } = useQuery({
    queryKey: chatQueries.detached,
    queryFn: async () => (await bridge.chat.listDetached()).data,
  });
  return data ?? none;
}

const none: readonly string[] = [];
