/*
 * Checks with fake timers and minimal elements that `RenderQueue` empties itself, nearest part
 * first, although the page is never idle and one piece of work throws.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RenderQueue } from './render-queue';

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('window', { innerHeight: 800, addEventListener: () => {}, removeEventListener: () => {} });
  // Simulates a busy page: idle callbacks run only after their timeout.
  vi.stubGlobal('requestIdleCallback', (work: IdleRequestCallback, { timeout = Infinity } = {}) =>
    setTimeout(() => work({ didTimeout: true, timeRemaining: () => 0 }), timeout),
  );
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Only the position counts: `partAt(1000)` spans 1000 to 1100, below a window that is 800 high.
 */
const partAt = (top: number) =>
  ({ parentElement: null, getBoundingClientRect: () => ({ top, bottom: top + 100 }) }) as unknown as Element;

test('on a busy machine all parts are rendered, the nearest first, even if one of them fails', () => {
  const queue = new RenderQueue();
  const rendered: string[] = [];
  queue.request(partAt(9000), () => rendered.push('far'));
  queue.request(partAt(1000), () => rendered.push('near'));
  queue.request(partAt(2000), () => {
    throw new Error('This one cannot.');
  });
  // With no idle time left, a slice does one part. The failing part throws out of its timer, but
  // the queue has scheduled the rest in `finally`.
  for (let turn = 0; turn < 3; turn += 1) {
    try {
      vi.advanceTimersByTime(1000);
    } catch {}
  }
  expect(rendered).toEqual(['near', 'far']);
});
