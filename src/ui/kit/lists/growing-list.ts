import { startTransition, useEffect, useMemo, useState } from 'react';

/** The longest wait for a pause of the page, in milliseconds. */
const longestWait = 200;

/** Returns the first `atOnce` items of a long list, and as many more whenever the page is idle, up to the whole list. */
export function useGrowingList<Item>(items: readonly Item[], atOnce: number): readonly Item[] {
  const [count, setCount] = useState(atOnce);
  const isWhole = count >= items.length;
  useEffect(() => {
    if (isWhole) return;
    // As a transition, the rendering gives way to the writer's input.
    const showMore = () => startTransition(() => setCount(count + atOnce));
    const idleCallback = requestIdleCallback(showMore, { timeout: longestWait });
    return () => cancelIdleCallback(idleCallback);
  }, [isWhole, count, atOnce]);
  return useMemo(() => items.slice(0, count), [items, count]);
}
