import { useSyncExternalStore } from 'react';

/** Words that are not said yet. The browser keeps them for every window and for the next start. */
export interface KeptWords<Words> {
  read: (key: string) => Words | null;
  /** Null for nothing worth keeping. */
  write: (key: string, words: Words | null) => void;
}

interface Known {
  stored: string | null;
  words: unknown;
}

const known = new Map<string, Known>();
const listeners = new Set<() => void>();

/** `sound` is given whatever was stored, and answers what can be used of it. */
export function keepWords<Words extends object>(sound: (stored: unknown) => Words | null): KeptWords<Words> {
  return {
    read(key) {
      const stored = inStorage(() => localStorage.getItem(key));
      const last = known.get(key);
      // What a full storage did not take is still known here.
      if (last?.stored === stored) return last.words as Words | null;
      const words = sound(inStorage(() => JSON.parse(stored ?? 'null')));
      known.set(key, { stored, words });
      return words;
    },
    write(key, words) {
      inStorage(() =>
        words ? localStorage.setItem(key, JSON.stringify(words)) : localStorage.removeItem(key),
      );
      known.set(key, { stored: inStorage(() => localStorage.getItem(key)), words });
      for (const listener of listeners) listener();
    },
  };
}

/** What `pick` finds in them, as they are now, whichever window has written them. */
export const useKeptWords = <Words, Picked>(
  kept: KeptWords<Words>,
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

/** The storage may be full, or hold what others wrote. */
function inStorage<Value>(act: () => Value): Value | null {
  try {
    return act();
  } catch {
    return null;
  }
}
