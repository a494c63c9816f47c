import { setTimeout as wait } from 'node:timers/promises';

// All times are in milliseconds.

export const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

export function timeOf(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

/** The longest that any other request would have to wait while the work is done. */
export async function longestHold(work: () => unknown): Promise<number> {
  let longest = 0;
  let last = performance.now();
  const clock = setInterval(() => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }, 1);
  await work();
  await wait(5);
  clearInterval(clock);
  return longest;
}
