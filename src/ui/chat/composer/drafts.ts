import { ChatAttachmentRef } from '#shared/records/chat';

/** What stands in the composer and is not sent yet, kept for the next start. There is one such text at a time. */
export interface ChatDraft {
  /** As it was typed. */
  text: string;
  attachments: ChatAttachmentRef[];
}

export const CHAT_DRAFT_KEY_PREFIX = 'tamberlyn.chat.draft.v1.';

export const chatDraftKey = (novelId: string) => `${CHAT_DRAFT_KEY_PREFIX}novel.${novelId}`;

export const hasContent = ({ text, attachments }: ChatDraft) => text.trim() !== '' || attachments.length > 0;

export function readChatDraft(key: string): ChatDraft | null {
  const stored = inStorage(() => JSON.parse(localStorage.getItem(key) ?? 'null'));
  if (typeof stored !== 'object' || stored === null) return null;
  const { text, attachments } = stored as Partial<Record<keyof ChatDraft, unknown>>;
  return {
    text: typeof text === 'string' ? text : '',
    attachments: Array.isArray(attachments) ? attachments.filter(isChatAttachmentRef) : [],
  };
}

const isChatAttachmentRef = (value: unknown): value is ChatAttachmentRef =>
  ChatAttachmentRef.safeParse(value).success;

/** The draft of this novel, or else what was left in another one. It moves here. */
export function takeChatDraft(key: string): ChatDraft | null {
  const own = readChatDraft(key);
  const others = listChatDraftKeys().filter((other) => other !== key);
  const left = others.map(readChatDraft).findLast((draft) => draft && hasContent(draft));
  const draft = own ?? left ?? null;
  if (draft) writeChatDraft(key, draft);
  return draft;
}

/** Nothing is kept of a composer that was emptied. */
export function writeChatDraft(key: string, draft: ChatDraft): void {
  inStorage(() => {
    for (const other of listChatDraftKeys()) if (other !== key) localStorage.removeItem(other);
    if (hasContent(draft)) localStorage.setItem(key, JSON.stringify(draft));
    else localStorage.removeItem(key);
  });
}

function listChatDraftKeys(): string[] {
  return (
    inStorage(() => Object.keys(localStorage).filter((key) => key.startsWith(CHAT_DRAFT_KEY_PREFIX))) ?? []
  );
}

/** The storage may be full, or hold what others wrote. Then there is no draft. */
function inStorage<Value>(act: () => Value): Value | null {
  try {
    return act();
  } catch {
    return null;
  }
}
