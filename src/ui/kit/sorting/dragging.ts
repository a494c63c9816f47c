import { Store } from '../store';

/** Whether the writer is moving an item of a sortable list. The page should not change its layout then. */
export const isDragging = new Store(false);
