import { useSyncExternalStore } from 'react';

/** What writes a summary: the order of the writer, or the text that they have taken. */
type Cause = 'asked' | 'followed';

interface Work {
  cause: Cause;
  /** Never fails. */
  run: () => Promise<void>;
}

/** What is done for each scene, one after the other; different scenes side by side. The writer may look at others. */
const queues = new Map<string, Work[]>();
const listeners = new Set<() => void>();

function tell() {
  for (const listener of listeners) listener();
}

export async function workOnSummary(sceneId: string, cause: Cause, run: () => Promise<void>) {
  const queue = queues.get(sceneId);
  if (queue) return void queue.push({ cause, run });
  const own = [{ cause, run }];
  queues.set(sceneId, own);
  while (own[0]) {
    tell();
    await own[0].run();
    own.shift();
  }
  queues.delete(sceneId);
  tell();
}

const subscribe = (listener: () => void) => {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
};

/** Why the summary of a scene is being written; null when it is not. */
export const useSummaryWork = (sceneId: string): Cause | null =>
  useSyncExternalStore(subscribe, () => queues.get(sceneId)?.[0]?.cause ?? null);
