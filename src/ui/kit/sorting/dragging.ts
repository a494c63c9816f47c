import { useSyncExternalStore } from 'react';
import { Signal } from '#shared/signal';

let isCarrying = false;
const changed = new Signal();

export function setCarrying(next: boolean) {
  if (next === isCarrying) return;
  isCarrying = next;
  changed.emit();
}

/** Whether the writer holds an item of a sortable list. What is on the table should then stay where it is. */
export const useIsCarrying = () => useSyncExternalStore(changed.subscribe, () => isCarrying);
