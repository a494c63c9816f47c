import { useEffect, useState } from 'react';
import { placeIn } from './reading-place';

const FIRST = 20;
const MORE = 8;

/**
 * A long talk is on the page at once with what its reader sees, and comes to be there as a whole while the page has
 * time.
 */
export function useMessageRange(conversationId: string, total: number) {
  const [{ from, to }, setRange] = useState(() => {
    const place = placeIn(conversationId);
    return place
      ? { from: Math.max(0, place.index - MORE), to: place.index + FIRST }
      : { from: Math.max(0, total - FIRST), to: Number.POSITIVE_INFINITY };
  });
  const isEndThere = to >= total;
  useEffect(() => {
    if (from === 0 && to === Number.POSITIVE_INFINITY) return;
    const grow = () =>
      setRange(
        isEndThere
          ? { from: Math.max(0, from - MORE), to: Number.POSITIVE_INFINITY }
          : { from, to: to + MORE },
      );
    const waiting = requestIdleCallback(grow, { timeout: 500 });
    return () => cancelIdleCallback(waiting);
  }, [from, to, isEndThere]);
  return { from, to, isEndThere };
}
