import { useCallback, useEffect, useRef, useState } from 'react';
import type { ChatConversation, ChatMessage } from '#shared/records/chat';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';

interface CharacterChatOptions {
  novelId: string | null;
  characterId: string;
  conversationId?: string;
  /** The writer has asked for the chat: one that does not exist yet may begin. */
  mayCreate: boolean;
  onConversation: (id: string | null) => void;
  onGone: () => void;
}

interface Talk {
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

/** The talk with one character: the same that stands in the novel's list of chats. */
export function useCharacterChat(options: CharacterChatOptions) {
  const { novelId, characterId, conversationId, mayCreate } = options;
  const latest = useRef(options);
  latest.current = options;
  const [talk, setTalk] = useState<Talk | null>(null);
  const [isLoading, setLoading] = useState(true);
  const [loadError, setLoadError] = useState<string | null>(null);
  const [sendError, setSendError] = useState<string | null>(null);
  const [reply, setReply] = useState<Reply | null>(null);
  const stopHearing = useRef<(() => void) | null>(null);

  const read = useCallback(async (conversation: ChatConversation) => {
    const branchId = conversation.activeBranchId?.trim() || (await firstBranchOf(conversation.id));
    if (!branchId) throw new Error('No branch available for this conversation.');
    const { data } = await bridge.chat.listMessages({ conversationId: conversation.id, branchId });
    setTalk({ conversation, branchId, messages: data ?? [] });
  }, []);

  useEffect(() => {
    let isCurrent = true;
    const open = async () => {
      setLoading(true);
      setLoadError(null);
      if (!novelId) return setTalk(null);
      const { onConversation } = latest.current;
      const conversation = await findConversation(novelId, characterId, conversationId, mayCreate);
      // At once, and also when the card was closed meanwhile: the next one goes on with this chat.
      if (conversation) onConversation(conversation.id);
      if (!isCurrent) return;
      if (!conversation) {
        setTalk(null);
        return latest.current.onGone();
      }
      await read(conversation);
    };
    open()
      .catch((error) => {
        if (!isCurrent) return;
        setTalk(null);
        setLoadError(messageOf(error));
      })
      .finally(() => isCurrent && setLoading(false));
    return () => {
      isCurrent = false;
    };
  }, [novelId, characterId, conversationId, mayCreate, read]);

  // The reply itself goes on, and stands there when the card is opened again.
  useEffect(() => () => stopHearing.current?.(), []);

  const readAgain = useCallback(async () => {
    if (!talk) return;
    const { data } = await bridge.chat.getConversation({ conversationId: talk.conversation.id });
    if (data) await read(data);
  }, [talk, read]);
  const isAnswering = reply !== null;
  useEffect(
    () =>
      bridge.chat.onConversationUpdated(({ conversation }) => {
        if (conversation.id === talk?.conversation.id && !isAnswering)
          read(conversation).catch((error) => setLoadError(messageOf(error)));
      }),
    [talk, isAnswering, read],
  );

  const end = async (failure?: unknown) => {
    stopHearing.current?.();
    stopHearing.current = null;
    if (failure) setSendError(messageOf(failure));
    await readAgain().catch((error) => setLoadError(messageOf(error)));
    setReply(null);
  };

  function send(text: string) {
    if (!talk || reply) return;
    const { conversation, branchId } = talk;
    setSendError(null);
    setReply({ question: text, messageId: null, text: '', isThinking: true });
    stopHearing.current?.();
    stopHearing.current = bridge.chat.sendMessage(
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
    if (!talk || !reply) return;
    bridge.chat.abort({ conversationId: talk.conversation.id });
    end();
  }

  return { talk, isLoading, loadError, sendError, reply, send, abort };
}

/** The stored one, if it is still that of this character in this novel; else a new one, if that is wanted. */
async function findConversation(
  novelId: string,
  characterId: string,
  storedId: string | undefined,
  mayCreate: boolean,
): Promise<ChatConversation | null> {
  const stored = storedId ? (await bridge.chat.getConversation({ conversationId: storedId })).data : null;
  if (stored && isCharacterConversationFor(stored, novelId, characterId)) return stored;
  return mayCreate ? beginConversation(novelId, characterId) : null;
}

/** By character. A card may be closed and opened again while its chat begins. */
const beginnings = new Map<string, Promise<ChatConversation>>();

function beginConversation(novelId: string, characterLoreEntryId: string): Promise<ChatConversation> {
  const begun = beginnings.get(characterLoreEntryId);
  if (begun) return begun;
  const beginning = bridge.chat
    .createConversation({ novelId, kind: 'character', characterLoreEntryId })
    .then(({ data }) => data.conversation)
    .finally(() => beginnings.delete(characterLoreEntryId));
  beginnings.set(characterLoreEntryId, beginning);
  return beginning;
}

const firstBranchOf = async (conversationId: string) =>
  (await bridge.chat.listBranches({ conversationId })).data[0]?.id;
