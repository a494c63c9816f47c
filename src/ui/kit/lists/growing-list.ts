import { startTransition, useEffect, useState } from 'react';

/** In milliseconds; a page that never pauses goes on all the same. */
const patience = 200;

/** Of a long list first what fills the window, then a piece more in every pause of the page. What has grown stays. */
export function useGradually<Item>(items: readonly Item[], atOnce: number): readonly Item[] {
  const [shown, setShown] = useState({ items, count: atOnce });
  if (shown.items !== items) {
    const hasGrown = items[0] === shown.items[0];
    setShown({ items, count: hasGrown ? shown.count : atOnce });
  }
  const { count } = shown;
  useEffect(() => {
    if (count >= items.length) return;
    // What the writer does meanwhile comes first.
    const showMore = () => startTransition(() => setShown({ items, count: count + atOnce }));
    const more = requestIdleCallback(showMore, { timeout: patience });
    return () => cancelIdleCallback(more);
  }, [items, count, atOnce]);
  return items.slice(0, count);
}
