import { useSyncExternalStore } from 'react';
import { Signal } from '#shared/signal';

/** A store for unsent texts. It uses localStorage, so all windows share it and it survives a restart or a crash. */
interface DraftStore<Draft> {
  read: (key: string) => Draft | null;
  /** Null deletes the stored text. */
  write: (key: string, draft: Draft | null) => void;
}

const cache = new Map<string, { stored: string | null; draft: unknown }>();
const changed = new Signal();

/** `parse` gets whatever is stored, and returns the valid part of it or null. */
export function createDraftStore<Draft extends object>(
  parse: (stored: unknown) => Draft | null,
): DraftStore<Draft> {
  return {
    read(key) {
      const stored = tryStorage(() => localStorage.getItem(key));
      const last = cache.get(key);
      // The stored text has not changed since. The cached one may be newer, if the storage was full.
      if (last?.stored === stored) return last.draft as Draft | null;
      const draft = parse(tryStorage(() => JSON.parse(stored ?? 'null')));
      cache.set(key, { stored, draft });
      return draft;
    },
    write(key, draft) {
      tryStorage(() =>
        draft ? localStorage.setItem(key, JSON.stringify(draft)) : localStorage.removeItem(key),
      );
      cache.set(key, { stored: tryStorage(() => localStorage.getItem(key)), draft });
      changed.emit();
    },
  };
}

/** Reads a part of a stored text, and updates it when any window changes the text. */
export const useStoredDraft = <Draft, Picked>(
  store: DraftStore<Draft>,
  key: string,
  pick: (draft: Draft | null) => Picked,
): Picked => useSyncExternalStore(subscribe, () => pick(store.read(key)));

function subscribe(listener: () => void): () => void {
  const unsubscribe = changed.subscribe(listener);
  window.addEventListener('storage', listener);
  return () => {
    unsubscribe();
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
