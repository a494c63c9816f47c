import { useSyncExternalStore } from 'react';
import { Signal } from '#shared/signal';

/** The cause of a new summary: the writer has asked for it, or has accepted text in the scene. */
type Cause = 'asked' | 'automatic';

interface Work {
  cause: Cause;
  /** Must never reject, since the next task of the scene would not start. */
  run: () => Promise<void>;
}

/** The tasks for each scene, which run one after the other. Different scenes are summarised at the same time. */
const queues = new Map<string, Work[]>();
const changed = new Signal();

/** Runs a task after the earlier ones of the same scene. */
export async function workOnSummary(sceneId: string, cause: Cause, run: () => Promise<void>) {
  const queue = queues.get(sceneId);
  if (queue) return void queue.push({ cause, run });
  const own = [{ cause, run }];
  queues.set(sceneId, own);
  while (own[0]) {
    changed.emit();
    await own[0].run();
    own.shift();
  }
  queues.delete(sceneId);
  changed.emit();
}

/** The cause of the summary that is being written; null if there is none. */
export const useSummaryWork = (sceneId: string): Cause | null =>
  useSyncExternalStore(changed.subscribe, () => queues.get(sceneId)?.[0]?.cause ?? null);
