import { startTransition, useEffect, useState } from 'react';

/** The longest wait for a pause of the page, in milliseconds. */
const longestWait = 200;

/** Returns the first `atOnce` items of a long list, and as many more whenever the page is idle, up to the whole list. */
export function useGrowingList<Item>(items: readonly Item[], atOnce: number): readonly Item[] {
  const [shown, setShown] = useState({ items, count: atOnce });
  if (shown.items !== items) {
    const hasGrown = items[0] === shown.items[0];
    setShown({ items, count: hasGrown ? shown.count : atOnce });
  }
  const { count } = shown;
  useEffect(() => {
    if (count >= items.length) return;
    // As a transition, the rendering gives way to the writer's input.
    const showMore = () => startTransition(() => setShown({ items, count: count + atOnce }));
    const idleCallback = requestIdleCallback(showMore, { timeout: longestWait });
    return () => cancelIdleCallback(idleCallback);
  }, [items, count, atOnce]);
  return items.slice(0, count);
}
