import { useCallback, useEffect, useRef, useState } from 'react';
import type { ChatConversation, ChatMessage } from '#shared/records/chat';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';

interface CharacterChatOptions {
  novelId: string | null;
  characterId: string;
  conversationId?: string;
  /** Whether a new chat may be created when the character has none. */
  canCreate: boolean;
  onConversation: (id: string | null) => void;
  onMissing: () => void;
}

interface LoadedChat {
  conversation: ChatConversation;
  branchId: string;
  messages: ChatMessage[];
}

interface Reply {
  question: string;
  messageId: string | null;
  text: string;
  isThinking: boolean;
}

export const isCharacterConversationFor = (
  conversation: ChatConversation | null,
  novelId: string,
  characterId: string,
) =>
  conversation?.kind === 'character' &&
  conversation.novelId === novelId &&
  conversation.characterLoreEntryId === characterId;

/** The chat with a character. It is the same conversation as in the novel's list of chats. */
export function useCharacterChat(options: CharacterChatOptions) {
  const { novelId, characterId, conversationId, canCreate } = options;
  const latest = useRef(options);
  latest.current = options;
  const [chat, setChat] = useState<LoadedChat | null>(null);
  const [isLoading, setLoading] = useState(true);
  const [loadError, setLoadError] = useState<string | null>(null);
  const [sendError, setSendError] = useState<string | null>(null);
  const [reply, setReply] = useState<Reply | null>(null);
  const unsubscribe = useRef<(() => void) | null>(null);

  const read = useCallback(async (conversation: ChatConversation) => {
    const branchId = conversation.activeBranchId?.trim() || (await firstBranchOf(conversation.id));
    if (!branchId) throw new Error('No branch available for this conversation.');
    const { data } = await bridge.chat.listMessages({ conversationId: conversation.id, branchId });
    setChat({ conversation, branchId, messages: data ?? [] });
  }, []);

  useEffect(() => {
    let isCurrent = true;
    const open = async () => {
      setLoading(true);
      setLoadError(null);
      if (!novelId) return setChat(null);
      const { onConversation } = latest.current;
      const conversation = await findConversation(novelId, characterId, conversationId, canCreate);
      // The id is stored even if the card was closed meanwhile. Otherwise the next card would create a second chat.
      if (conversation) onConversation(conversation.id);
      if (!isCurrent) return;
      if (!conversation) {
        setChat(null);
        return latest.current.onMissing();
      }
      await read(conversation);
    };
    open()
      .catch((error) => {
        if (!isCurrent) return;
        setChat(null);
        setLoadError(messageOf(error));
      })
      .finally(() => isCurrent && setLoading(false));
    return () => {
      isCurrent = false;
    };
  }, [novelId, characterId, conversationId, canCreate, read]);

  // Closing the card ends only the updates. The reply is still written, and shown when the card opens again.
  useEffect(() => () => unsubscribe.current?.(), []);

  const reload = useCallback(async () => {
    if (!chat) return;
    const { data } = await bridge.chat.getConversation({ conversationId: chat.conversation.id });
    if (data) await read(data);
  }, [chat, read]);
  const isAnswering = reply !== null;
  useEffect(
    () =>
      bridge.chat.onConversationUpdated(({ conversation }) => {
        if (conversation.id === chat?.conversation.id && !isAnswering)
          read(conversation).catch((error) => setLoadError(messageOf(error)));
      }),
    [chat, isAnswering, read],
  );

  const end = async (failure?: unknown) => {
    unsubscribe.current?.();
    unsubscribe.current = null;
    if (failure) setSendError(messageOf(failure));
    await reload().catch((error) => setLoadError(messageOf(error)));
    setReply(null);
  };

  function send(text: string) {
    if (!chat || reply) return;
    const { conversation, branchId } = chat;
    setSendError(null);
    setReply({ question: text, messageId: null, text: '', isThinking: true });
    unsubscribe.current?.();
    unsubscribe.current = bridge.chat.sendMessage(
      { conversationId: conversation.id, branchId, text },
      {
        onData: ({ messageId, text }) =>
          setReply(
            (now) =>
              now && {
                ...now,
                isThinking: false,
                messageId: messageId ?? null,
                text: messageId === now.messageId ? now.text + text : text,
              },
          ),
        onThinking: ({ isThinking }) => setReply((now) => now && { ...now, isThinking }),
        onComplete: () => end(),
        onError: (error) => end(error),
      },
    );
  }

  function abort() {
    if (!chat || !reply) return;
    bridge.chat.abort({ conversationId: chat.conversation.id });
    end();
  }

  return { chat, isLoading, loadError, sendError, reply, send, abort };
}

/** Returns the stored conversation if it belongs to this character and novel. Otherwise creates one, if allowed. */
async function findConversation(
  novelId: string,
  characterId: string,
  storedId: string | undefined,
  mayCreate: boolean,
): Promise<ChatConversation | null> {
  const stored = storedId ? (await bridge.chat.getConversation({ conversationId: storedId })).data : null;
  if (stored && isCharacterConversationFor(stored, novelId, characterId)) return stored;
  return mayCreate ? createConversation(novelId, characterId) : null;
}

/** Chats that are being created, by character. A card that is closed and opened again meanwhile shares them. */
const pendingChats = new Map<string, Promise<ChatConversation>>();

function createConversation(novelId: string, characterLoreEntryId: string): Promise<ChatConversation> {
  const pending = pendingChats.get(characterLoreEntryId);
  if (pending) return pending;
  const creation = bridge.chat
    .createConversation({ novelId, kind: 'character', characterLoreEntryId })
    .then(({ data }) => data.conversation)
    .finally(() => pendingChats.delete(characterLoreEntryId));
  pendingChats.set(characterLoreEntryId, creation);
  return creation;
}

const firstBranchOf = async (conversationId: string) =>
  (await bridge.chat.listBranches({ conversationId })).data[0]?.id;
