import { useSyncExternalStore } from 'react';

let isCarrying = false;
const listeners = new Set<() => void>();

export function setCarrying(next: boolean) {
  if (next === isCarrying) return;
  isCarrying = next;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/** Whether the writer holds an item of a sortable list. What is on the table should then stay where it is. */
export const useIsCarrying = () => useSyncExternalStore(subscribe, () => isCarrying);
