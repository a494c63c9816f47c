import { useState } from 'react';

const all = () => true;

/** A stored list as the writer has just put it, until the stored one follows. */
export function useShownOrder<Item>(stored: readonly Item[], isShown: (item: Item) => boolean = all) {
  const [list, setList] = useState({ stored, shown: stored.filter(isShown) });
  if (list.stored !== stored) setList({ stored, shown: stored.filter(isShown) });
  return [list.shown, (shown: Item[]) => setList({ stored, shown })] as const;
}
