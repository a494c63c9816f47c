import { useSyncExternalStore } from 'react';
import { Signal } from '#shared/signal';
import type { TextRun, TextRunState } from './text-run';

/** The runs of this page, by the key of their place. */
const runs = new Map<string, TextRun>();
export const runsChanged = new Signal();

export const runAt = (key: string) => runs.get(key);

/** Adds a run, which takes the place of an earlier one. */
export function addRun(key: string, run: TextRun) {
  runs.set(key, run);
  runsChanged.emit();
}

export function removeRun(key: string, run: TextRun) {
  if (runs.get(key) === run) runs.delete(key);
  runsChanged.emit();
}

/** The state of the run at a place; null if there is none. */
export const useRun = (key: string): TextRunState | null =>
  useSyncExternalStore(runsChanged.subscribe, () => {
    const state = runs.get(key)?.state;
    return state && !state.isHidden ? state : null;
  });

/**
 * Whether a model is writing at a place, or its text is waiting there. A text that the writer has deleted does not
 * count.
 */
export const isBusy = (key: string): boolean => runs.get(key)?.state.isHidden === false;
export const useIsBusy = (key: string): boolean =>
  useSyncExternalStore(runsChanged.subscribe, () => isBusy(key));

/** Whether a place has a run. A text that the writer has deleted counts, because an undo may restore it. */
export const useHasRun = (key: string): boolean =>
  useSyncExternalStore(runsChanged.subscribe, () => runs.has(key));
