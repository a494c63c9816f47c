import { existsSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

// All times are in milliseconds.

export const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

/** A measured time, and the floor that was measured right after it, under the same load. */
export interface Pair {
  takes: number;
  floor: number;
}

/** The fastest round and the fastest floor. Other programs can make some of the rounds slower, but none faster. */
export const fastest = (pairs: Pair[]): Pair => ({
  takes: Math.min(...pairs.map(({ takes }) => takes)),
  floor: Math.min(...pairs.map(({ floor }) => floor)),
});

export function timeOf(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

const schedule = '/proc/self/schedstat';

/**
 * The time that the main thread has spent on a processor. A busy machine or a slow disk hardly changes it. Only Linux tells
 * it.
 */
const timeOnProcessor = () =>
  existsSync(schedule) ? Number(readFileSync(schedule, 'utf8').split(' ')[0]) / 1e6 : performance.now();

/** The processor time that asynchronous work takes in all threads of this process. */
export async function processorTimeOf(work: () => Promise<unknown>): Promise<number> {
  const before = process.cpuUsage();
  await work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}

/**
 * Measures the longest time for which the work blocks other requests. Other programs can lengthen it, so benchmarks compare
 * it with a floor.
 */
export async function longestHold(work: () => Promise<unknown>, now = timeOnProcessor): Promise<number> {
  let last = now();
  let longest = 0;
  const clock = setInterval(() => {
    const time = now();
    longest = Math.max(longest, time - last);
    last = time;
  }, 1);
  await work();
  await wait(5);
  clearInterval(clock);
  return longest;
}
