import { useSyncExternalStore } from 'react';

/** The cause of a new summary: the writer has asked for it, or has accepted text in the scene. */
type Cause = 'asked' | 'automatic';

interface Work {
  cause: Cause;
  /** Must never reject. */
  run: () => Promise<void>;
}

/** The tasks for each scene, which run one after the other. Different scenes are summarised at the same time. */
const queues = new Map<string, Work[]>();
const listeners = new Set<() => void>();

function notify() {
  for (const listener of listeners) listener();
}

export async function workOnSummary(sceneId: string, cause: Cause, run: () => Promise<void>) {
  const queue = queues.get(sceneId);
  if (queue) return void queue.push({ cause, run });
  const own = [{ cause, run }];
  queues.set(sceneId, own);
  while (own[0]) {
    notify();
    await own[0].run();
    own.shift();
  }
  queues.delete(sceneId);
  notify();
}

const subscribe = (listener: () => void) => {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
};

/** The cause of the summary that is being written; null if there is none. */
export const useSummaryWork = (sceneId: string): Cause | null =>
  useSyncExternalStore(subscribe, () => queues.get(sceneId)?.[0]?.cause ?? null);
