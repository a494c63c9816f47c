import { useSyncExternalStore } from 'react';

/** What waits for each scene, one after the other; different scenes side by side. */
const waiting = new Map<string, (() => Promise<void>)[]>();
const listeners = new Set<() => void>();

function tell() {
  for (const listener of listeners) listener();
}

/** Work that never fails. */
export async function workOnSummary(sceneId: string, work: () => Promise<void>) {
  const queue = waiting.get(sceneId);
  if (queue) return void queue.push(work);
  const own = [work];
  waiting.set(sceneId, own);
  tell();
  for (let next = own.shift(); next; next = own.shift()) await next();
  waiting.delete(sceneId);
  tell();
}

const subscribe = (listener: () => void) => {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
};

export const useIsSummarySyncing = (sceneId: string) =>
  useSyncExternalStore(subscribe, () => waiting.has(sceneId));
