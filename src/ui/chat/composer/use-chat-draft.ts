import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { type ChatDraft, hasContent, takeChatDraft, writeChatDraft } from './drafts';

const nothing: ChatDraft = { text: '', attachments: [] };

/** What stands in the composer. Every change is kept under the key at once. */
export function useChatDraft(key: string | null) {
  const [draft, setDraft] = useState(nothing);
  const latest = useRef(draft);
  const adopted = useRef<string | null>(null);

  const change = useCallback((part: Partial<ChatDraft>) => {
    latest.current = { ...latest.current, ...part };
    setDraft(latest.current);
    if (adopted.current) writeChatDraft(adopted.current, latest.current);
  }, []);
  useLayoutEffect(() => {
    const isFirst = adopted.current === null;
    adopted.current = key;
    // What was typed before the novel was known stays.
    if (key && !(isFirst && hasContent(latest.current))) change(takeChatDraft(key) ?? nothing);
  }, [key, change]);
  return { draft, change, clear: () => change(nothing), isEmpty: () => !hasContent(latest.current) };
}
