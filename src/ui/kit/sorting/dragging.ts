import { useSyncExternalStore } from 'react';
import { Signal } from '#shared/signal';

let isDragging = false;
const changed = new Signal();

export function setDragging(next: boolean) {
  if (next === isDragging) return;
  isDragging = next;
  changed.emit();
}

/** Whether the writer is moving an item of a sortable list. The page should not change its layout then. */
export const useIsDragging = () => useSyncExternalStore(changed.subscribe, () => isDragging);
