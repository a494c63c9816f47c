import { useState } from 'react';

const all = () => true;

/** A list in the order that the writer has just given it, until the stored list has changed too. */
export function useOptimisticOrder<Item>(stored: readonly Item[], isShown: (item: Item) => boolean = all) {
  const [list, setList] = useState({ stored, shown: stored.filter(isShown) });
  if (list.stored !== stored) setList({ stored, shown: stored.filter(isShown) });
  return [list.shown, (shown: Item[]) => setList({ stored, shown })] as const;
}
