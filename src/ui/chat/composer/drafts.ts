import { ChatAttachmentRef } from '#shared/records/chat';
import { keepWords } from '../kept-words';

/** What stands in the composer and is not sent yet. */
export interface ChatDraft {
  /** As it was typed. */
  text: string;
  attachments: ChatAttachmentRef[];
}

/** Where something is written. A chat that is still to begin has no id. */
export interface DraftPlace {
  conversationId: string | null;
  novelId: string | null;
}

const PREFIX = 'tamberlyn.chat.draft.v1.';
const NOVEL_PREFIX = `${PREFIX}novel.`;

/** Each chat has words of its own, and each novel what was left in a chat that the writer has turned away from. */
export const draftKey = ({ conversationId, novelId }: DraftPlace): string =>
  conversationId ? `${PREFIX}chat.${conversationId}` : `${NOVEL_PREFIX}${novelId}`;

const leftKey = ({ novelId }: DraftPlace) => draftKey({ conversationId: null, novelId });

export const chatDrafts = keepWords<ChatDraft>((stored) => {
  if (typeof stored !== 'object' || stored === null) return null;
  const { text, attachments } = stored as Partial<Record<keyof ChatDraft, unknown>>;
  return {
    text: typeof text === 'string' ? text : '',
    attachments: Array.isArray(attachments) ? attachments.filter(isChatAttachmentRef) : [],
  };
});

const isChatAttachmentRef = (value: unknown): value is ChatAttachmentRef =>
  ChatAttachmentRef.safeParse(value).success;

export const hasDraft = (place: DraftPlace): boolean => hasWords(draftKey(place));

function hasWords(key: string): boolean {
  const { text = '', attachments = [] } = chatDrafts.read(key) ?? {};
  return text.trim() !== '' || attachments.length > 0;
}

/** Words only ever move to where there are none. */
function move(from: string, to: string): void {
  if (from === to || hasWords(to) || !hasWords(from)) return;
  chatDrafts.write(to, chatDrafts.read(from));
  chatDrafts.write(from, null);
}

/** The writer turns away from a chat that no other window shows. */
export const leaveDraft = (place: DraftPlace): void => move(draftKey(place), leftKey(place));

/** A chat without words takes what was left in another one, of the same novel or else of any. */
export function takeDraft(place: DraftPlace): void {
  move(leftKey(place), draftKey(place));
  const others = Object.keys(localStorage).filter((key) => key.startsWith(NOVEL_PREFIX));
  for (const other of others.reverse()) move(other, draftKey(place));
}
