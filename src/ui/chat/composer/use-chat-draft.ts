import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { type ChatDraft, hasContent, takeChatDraft, writeChatDraft } from './drafts';

const nothing: ChatDraft = { text: '', attachments: [] };

/** What stands in the composer. Every change is kept under the key at once. */
export function useChatDraft(key: string | null) {
  const [draft, setDraft] = useState(nothing);
  const latest = useRef(draft);
  const adopted = useRef<string | null>(null);

  const change = useCallback((next: Partial<ChatDraft> | ((draft: ChatDraft) => Partial<ChatDraft>)) => {
    const part = next instanceof Function ? next(latest.current) : next;
    latest.current = { ...latest.current, ...part };
    setDraft(latest.current);
    if (adopted.current) writeChatDraft(adopted.current, latest.current);
  }, []);
  useLayoutEffect(() => {
    const isFirst = adopted.current === null;
    adopted.current = key;
    if (!key) return;
    // What was typed before the novel was known stays.
    const isTyped = isFirst && hasContent(latest.current);
    change(isTyped ? latest.current : (takeChatDraft(key) ?? nothing));
  }, [key, change]);
  return { draft, change, clear: () => change(nothing) };
}
