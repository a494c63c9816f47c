import { useSyncExternalStore } from 'react';
import type { TextRun, TextRunState } from './text-run';

/** The runs of this page, by the place that each writes at. */
const runs = new Map<string, TextRun>();
const listeners = new Set<() => void>();

export const runAt = (key: string) => runs.get(key);
export const listRuns = () => [...runs.values()];

/** Two models never write at one place. */
export function keepRun(key: string, run: TextRun) {
  runs.get(key)?.drop();
  runs.set(key, run);
  tellOfRuns();
}

export function forgetRun(key: string, run: TextRun) {
  if (runs.get(key) === run) runs.delete(key);
  tellOfRuns();
}

export function tellOfRuns() {
  for (const listener of [...listeners]) listener();
}

export function subscribeRuns(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/** How the text at a place stands; null where none is written. */
export const useRun = (key: string): TextRunState | null =>
  useSyncExternalStore(subscribeRuns, () => {
    const state = runs.get(key)?.state;
    return state && !state.isHidden ? state : null;
  });

/** Whether a model writes at a place, or its text waits there. One that the writer has deleted makes way. */
export const isTaken = (key: string): boolean => runs.get(key)?.state.isHidden === false;
export const useIsTaken = (key: string): boolean => useSyncExternalStore(subscribeRuns, () => isTaken(key));

/** Also true for a text that the writer has deleted and may bring back. */
export const useHasRun = (key: string): boolean => useSyncExternalStore(subscribeRuns, () => runs.has(key));
