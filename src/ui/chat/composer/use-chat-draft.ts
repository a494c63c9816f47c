import { useQueryClient } from '@tanstack/react-query';
import { useCallback, useLayoutEffect, useRef } from 'react';
import { useKeptWords } from '../kept-words';
import { chatQueries } from '../known-chats';
import { isAmong } from './attachments';
import { type ChatDraft, chatDrafts, type DraftPlace, draftKey, leaveDraft, takeDraft } from './drafts';

const nothing: ChatDraft = { text: '', attachments: [] };

/** What stands in the composer of a chat. Every change is kept at once. */
export function useChatDraft(place: DraftPlace) {
  const key = draftKey(place);
  const latest = useRef(key);
  useLayoutEffect(() => {
    latest.current = key;
  });
  const change = useCallback((next: Partial<ChatDraft> | ((draft: ChatDraft) => Partial<ChatDraft>)) => {
    const before = chatDrafts.read(latest.current) ?? nothing;
    const draft = { ...before, ...(next instanceof Function ? next(before) : next) };
    chatDrafts.write(latest.current, draft.text || draft.attachments.length > 0 ? draft : null);
  }, []);
  const draft = useKeptWords(chatDrafts, key, (kept) => kept ?? nothing);
  return { draft, change, clear: () => change(nothing) };
}

/** Which chat the sidebar has shown last. */
let lastPlace: DraftPlace | null = null;

/**
 * What was left in the last chat of the sidebar goes along to one without words, unless a message that is being changed
 * would cover them there. A window of its own keeps to its own.
 */
export function useLeftDraft({ conversationId, novelId }: DraftPlace, isCovered: boolean) {
  const client = useQueryClient();
  useLayoutEffect(() => {
    const place = { conversationId, novelId };
    const detached = client.getQueryData<string[]>(chatQueries.detached);
    // A chat that has moved to a window of its own takes its words along.
    if (
      lastPlace &&
      !detached?.includes(lastPlace.conversationId ?? '') &&
      draftKey(lastPlace) !== draftKey(place)
    )
      leaveDraft(lastPlace);
    lastPlace = place;
    if (!isCovered) takeDraft(place);
  }, [client, conversationId, novelId, isCovered]);
}

/** What could not be said stands again before what was written since. */
export function returnToDraft(place: DraftPlace, { text, attachments }: ChatDraft): void {
  const key = draftKey(place);
  const since = chatDrafts.read(key) ?? nothing;
  chatDrafts.write(key, {
    text: [text, since.text].filter(Boolean).join('\n'),
    attachments: [
      ...attachments,
      ...since.attachments.filter((attachment) => !isAmong(attachments, attachment)),
    ],
  });
}
