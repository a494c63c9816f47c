import { existsSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

// All times are in milliseconds.

export const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

/** A measured time, and the floor that was measured right after it, under the same load. */
export interface Pair {
  takes: number;
  floor: number;
}

/** The pair with the median ratio. Other programs may have kept the machine busy during some of the pairs. */
export const medianPair = (pairs: Pair[]) =>
  pairs.toSorted((one, other) => one.takes / one.floor - other.takes / other.floor)[
    Math.floor(pairs.length / 2)
  ]!;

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

/**
 * Measures the longest time for which the work blocks other requests. It returns the median of several rounds, since
 * other processes may disturb a single one.
 */
export async function longestHold(
  rounds: number,
  work: (round: number) => Promise<unknown>,
  now = timeOnProcessor,
): Promise<number> {
  const holdTimes: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    let last = now();
    let longest = 0;
    const clock = setInterval(() => {
      const time = now();
      longest = Math.max(longest, time - last);
      last = time;
    }, 1);
    await work(round);
    await wait(5);
    clearInterval(clock);
    holdTimes.push(longest);
  }
  return median(holdTimes);
}
