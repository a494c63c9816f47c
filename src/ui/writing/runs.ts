import { useSyncExternalStore } from 'react';
import type { TextRun, TextRunState } from './text-run';

/** The runs of this page, by the key of their place. */
const runs = new Map<string, TextRun>();
const listeners = new Set<() => void>();

export const runAt = (key: string) => runs.get(key);
export const listRuns = () => [...runs.values()];

/** Adds a run, and discards an earlier one at the same place. */
export function addRun(key: string, run: TextRun) {
  runs.get(key)?.discard();
  runs.set(key, run);
  notifyRunListeners();
}

export function removeRun(key: string, run: TextRun) {
  if (runs.get(key) === run) runs.delete(key);
  notifyRunListeners();
}

export function notifyRunListeners() {
  for (const listener of [...listeners]) listener();
}

export function subscribeRuns(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/** The state of the run at a place; null if there is none. */
export const useRun = (key: string): TextRunState | null =>
  useSyncExternalStore(subscribeRuns, () => {
    const state = runs.get(key)?.state;
    return state && !state.isHidden ? state : null;
  });

/**
 * Whether a model is writing at a place, or its text is waiting there. A text that the writer has deleted does not
 * count.
 */
export const isBusy = (key: string): boolean => runs.get(key)?.state.isHidden === false;
export const useIsBusy = (key: string): boolean => useSyncExternalStore(subscribeRuns, () => isBusy(key));

/** Whether a place has a run. A text that the writer has deleted counts, because an undo may restore it. */
export const useHasRun = (key: string): boolean => useSyncExternalStore(subscribeRuns, () => runs.has(key));
