import { useSyncExternalStore } from 'react';

/** A store for unsent texts. It uses localStorage, so all windows share it and it survives a restart. */
export interface DraftStore<Words> {
  read: (key: string) => Words | null;
  /** Null deletes the stored text. */
  write: (key: string, words: Words | null) => void;
}

interface CacheEntry {
  stored: string | null;
  words: unknown;
}

const cache = new Map<string, CacheEntry>();
const listeners = new Set<() => void>();

/** `parse` gets whatever is stored, and returns the valid part of it or null. */
export function createDraftStore<Words extends object>(
  parse: (stored: unknown) => Words | null,
): DraftStore<Words> {
  return {
    read(key) {
      const stored = tryStorage(() => localStorage.getItem(key));
      const last = cache.get(key);
      // A text that did not fit into a full storage is only known here.
      if (last?.stored === stored) return last.words as Words | null;
      const words = parse(tryStorage(() => JSON.parse(stored ?? 'null')));
      cache.set(key, { stored, words });
      return words;
    },
    write(key, words) {
      tryStorage(() =>
        words ? localStorage.setItem(key, JSON.stringify(words)) : localStorage.removeItem(key),
      );
      cache.set(key, { stored: tryStorage(() => localStorage.getItem(key)), words });
      for (const listener of listeners) listener();
    },
  };
}

/** Reads a part of a stored text, and updates it when any window changes the text. */
export const useStoredDraft = <Words, Picked>(
  kept: DraftStore<Words>,
  key: string,
  pick: (words: Words | null) => Picked,
): Picked => useSyncExternalStore(subscribe, () => pick(kept.read(key)));

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  window.addEventListener('storage', listener);
  return () => {
    listeners.delete(listener);
    window.removeEventListener('storage', listener);
  };
}

/** Returns null instead of throwing. The storage may be full, or contain invalid JSON. */
function tryStorage<Value>(act: () => Value): Value | null {
  try {
    return act();
  } catch {
    return null;
  }
}
