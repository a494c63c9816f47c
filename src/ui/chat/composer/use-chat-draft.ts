import { useQueryClient } from '@tanstack/react-query';
import { useLayoutEffect } from 'react';
import { chatQueries } from '../chat-queries';
import { useStoredDraft } from '../draft-store';
import { includesAttachment } from './attachments';
import {
  adoptDraft,
  type ChatDraft,
  chatDrafts,
  type DraftOwner,
  draftKey,
  moveDraftToNovel,
} from './drafts';

const emptyDraft: ChatDraft = { text: '', attachments: [] };

/** The draft of a chat. Every change is stored at once. */
export function useChatDraft(owner: DraftOwner) {
  const key = draftKey(owner);
  const change = (next: Partial<ChatDraft> | ((draft: ChatDraft) => Partial<ChatDraft>)) => {
    const before = chatDrafts.read(key) ?? emptyDraft;
    const draft = { ...before, ...(next instanceof Function ? next(before) : next) };
    chatDrafts.write(key, draft.text || draft.attachments.length > 0 ? draft : null);
  };
  return { draft: useStoredDraft(chatDrafts, key, (kept) => kept ?? emptyDraft), change };
}

/** The last chat that the sidebar has shown. */
let lastOwner: DraftOwner | null = null;

/**
 * Moves the draft to the next chat that the sidebar shows, if that has none. Not while a message is edited there
 * (`isCovered`), because the draft would be invisible.
 */
export function useDraftHandover({ conversationId, novelId }: DraftOwner, isCovered: boolean) {
  const client = useQueryClient();
  useLayoutEffect(() => {
    const owner = { conversationId, novelId };
    const detached = client.getQueryData<string[]>(chatQueries.detached);
    const isInOwnWindow = detached?.some((id) => id === lastOwner?.conversationId);
    // A chat that was moved to its own window keeps its draft.
    if (lastOwner && draftKey(lastOwner) !== draftKey(owner) && !isInOwnWindow) moveDraftToNovel(lastOwner);
    lastOwner = owner;
    if (!isCovered) adoptDraft(owner);
  }, [client, conversationId, novelId, isCovered]);
}

/** Restores a message that could not be sent. It is inserted before everything that was typed since. */
export function restoreDraft(owner: DraftOwner, { text, attachments }: ChatDraft): void {
  const key = draftKey(owner);
  const newerDraft = chatDrafts.read(key) ?? emptyDraft;
  chatDrafts.write(key, {
    text: [text, newerDraft.text].filter(Boolean).join('\n'),
    attachments: [
      ...attachments,
      ...newerDraft.attachments.filter((attachment) => !includesAttachment(attachments, attachment)),
    ],
  });
}
