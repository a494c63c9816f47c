import { ChatAttachmentRef } from '#shared/records/chat';
import { createDraftStore } from '../draft-store';

/** An unsent message. */
export interface ChatDraft {
  /** The text as it was typed, not trimmed. */
  text: string;
  attachments: ChatAttachmentRef[];
}

/** The chat to which a draft belongs. A new chat has no id yet. */
export interface DraftOwner {
  conversationId: string | null;
  novelId: string | null;
}

const PREFIX = 'tamberlyn.chat.draft.v1.';
const NOVEL_PREFIX = `${PREFIX}novel.`;

/** Each chat stores its own draft. Each novel stores the draft of a chat that the writer has left. */
export const draftKey = ({ conversationId, novelId }: DraftOwner): string =>
  conversationId ? `${PREFIX}chat.${conversationId}` : `${NOVEL_PREFIX}${novelId}`;

const novelKey = ({ novelId }: DraftOwner) => draftKey({ conversationId: null, novelId });

export const chatDrafts = createDraftStore<ChatDraft>((stored) => {
  if (typeof stored !== 'object' || stored === null) return null;
  const { text, attachments } = stored as Partial<Record<keyof ChatDraft, unknown>>;
  return {
    text: typeof text === 'string' ? text : '',
    attachments: Array.isArray(attachments) ? attachments.filter(isChatAttachmentRef) : [],
  };
});

const isChatAttachmentRef = (value: unknown): value is ChatAttachmentRef =>
  ChatAttachmentRef.safeParse(value).success;

export const hasDraft = (owner: DraftOwner): boolean => isFilled(draftKey(owner));

function isFilled(key: string): boolean {
  const { text = '', attachments = [] } = chatDrafts.read(key) ?? {};
  return text.trim() !== '' || attachments.length > 0;
}

/** Moves a draft, unless that would replace another one. */
function move(from: string, to: string): void {
  if (from === to || isFilled(to) || !isFilled(from)) return;
  chatDrafts.write(to, chatDrafts.read(from));
  chatDrafts.write(from, null);
}

/** Moves the draft of a chat to its novel. Call it when the writer leaves a chat that no other window shows. */
export const moveDraftToNovel = (owner: DraftOwner): void => move(draftKey(owner), novelKey(owner));

/** Moves a left draft into this chat if it has none: one of the same novel, or else of any novel. */
export function adoptDraft(owner: DraftOwner): void {
  move(novelKey(owner), draftKey(owner));
  for (const key of Object.keys(localStorage)) if (key.startsWith(NOVEL_PREFIX)) move(key, draftKey(owner));
}
