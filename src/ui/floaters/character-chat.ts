import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { ChatConversation } from '#shared/records/chat';
import { showConversation, useBranchContent, useConversation, useShownBranch } from '../chat/chat-queries';
import { shownChatTitle } from '../chat/conversations';
import { requestReply, stopReply } from '../chat/request-reply';
import { useChatStream } from '../chat/streaming-store';
import { useShownMessages } from '../chat/thread/shown-messages';
import { bridge } from '../kit/bridge';

interface CharacterChatOptions {
  novelId: string | null;
  characterId: string;
  conversationId: string | null;
  /** Whether a new chat may be created when the character has none. */
  canCreate: boolean;
  onConversation: (id: string) => void;
  onMissing: () => void;
}

const isCharacterConversationFor = (
  conversation: ChatConversation | null,
  novelId: string | null,
  characterId: string,
) =>
  conversation?.kind === 'character' &&
  conversation.novelId === novelId &&
  conversation.characterLoreEntryId === characterId;

/** The chat with a character. It is the same conversation as in the novel's list of chats. */
export function useCharacterChat(options: CharacterChatOptions) {
  const { novelId, characterId, conversationId, canCreate, onConversation, onMissing } = options;
  const client = useQueryClient();
  const { data = null, isLoading, error } = useConversation(conversationId);
  // The id comes from stored settings. Its chat may no longer be one with this character.
  const conversation = isCharacterConversationFor(data, novelId, characterId) ? data : null;
  const id = conversation?.id ?? null;
  const isMissing = novelId !== null && !isLoading && !error && !id;
  const [failure, setFailure] = useState<unknown>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each chat is reported once
  useEffect(() => {
    if (id) onConversation(id);
    if (!isMissing) return;
    if (!canCreate) return onMissing();
    // A card that is closed and opened again meanwhile shares the new chat.
    const creation = client.fetchQuery({
      queryKey: ['chat', 'creation', characterId],
      queryFn: () =>
        bridge.chat.createConversation({ novelId, kind: 'character', characterLoreEntryId: characterId }),
      gcTime: 0,
    });
    creation.then((created) => {
      showConversation(client, created.data.conversation);
      onConversation(created.data.conversation.id);
    }, setFailure);
  }, [id, isMissing, canCreate]);

  const [branchId] = useShownBranch(conversation);
  const content = useBranchContent(id, branchId);
  const { messages, isStreaming, replyId } = useShownMessages(id, branchId, content.data);
  const send = async (question: string) => {
    if (!conversation || !branchId) return;
    setFailure(null);
    const { providerConnectionId: connectionId, modelId } = conversation;
    const end = await requestReply({
      // The connection's own queue. In the common queue, a reply would wait for characters that use another service.
      modelSelectionForQueue: connectionId && modelId ? { connectionId, modelId } : null,
      payload: { conversationId: conversation.id, branchId, text: question },
      source: {
        kind: 'chat_reply',
        label: shownChatTitle(conversation),
        novelId,
        conversationId: conversation.id,
        question,
      },
    });
    if (end instanceof Error) setFailure(end);
  };
  return {
    conversation,
    messages: messages.filter(({ role, isStale }) => role !== 'tool' && !isStale),
    isReady: content.data !== undefined,
    isStreaming,
    replyId,
    replyText: useChatStream(id, ({ streamingContent }) => streamingContent) ?? '',
    error: error ?? content.error ?? failure,
    send,
    abort: () => id && stopReply(id),
  };
}
