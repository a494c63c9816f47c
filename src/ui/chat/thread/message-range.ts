import { useEffect, useState } from 'react';
import { savedPosition } from './scroll-anchor';

const INITIAL_COUNT = 20;
const STEP = 8;

/**
 * The range of messages that is rendered. A long chat starts with the visible ones; the others follow when the browser
 * is idle.
 */
export function useMessageRange(conversationId: string, total: number) {
  const [{ from, to }, setRange] = useState(() => {
    const saved = savedPosition(conversationId);
    return saved
      ? { from: Math.max(0, saved.index - STEP), to: saved.index + INITIAL_COUNT }
      : { from: Math.max(0, total - INITIAL_COUNT), to: Number.POSITIVE_INFINITY };
  });
  const isEndRendered = to >= total;
  useEffect(() => {
    if (from === 0 && to === Number.POSITIVE_INFINITY) return;
    const grow = () =>
      setRange(
        isEndRendered
          ? { from: Math.max(0, from - STEP), to: Number.POSITIVE_INFINITY }
          : { from, to: to + STEP },
      );
    const idleCallback = requestIdleCallback(grow, { timeout: 500 });
    return () => cancelIdleCallback(idleCallback);
  }, [from, to, isEndRendered]);
  return { from, to, isEndRendered };
}
