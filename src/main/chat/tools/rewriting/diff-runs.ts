import { changesBetween } from '#shared/sequence-diff';

/** A run of members that are the same in both sequences, or that replace each other. */
interface DiffRun<Before, After> {
  isSame: boolean;
  before: Before[];
  after: After[];
}

/** Compares two sequences by the keys of their members, and returns the runs in order. */
export function diffRuns<Before, After>(
  before: Before[],
  after: After[],
  key: (member: Before | After) => string,
): DiffRun<Before, After>[] {
  const runs: DiffRun<Before, After>[] = [];
  let [at, now] = [0, 0];
  const add = (isSame: boolean, to: number, end: number) => {
    if (at < to || now < end)
      runs.push({ isSame, before: before.slice(at, to), after: after.slice(now, end) });
    [at, now] = [to, end];
  };
  for (const { from, to, start, end } of changesBetween(before.map(key), after.map(key))) {
    add(true, from, start);
    add(false, to, end);
  }
  add(true, before.length, after.length);
  return runs;
}
