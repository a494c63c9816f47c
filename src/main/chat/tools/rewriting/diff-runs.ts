import { lcsDiff } from '#shared/sequence-diff';

/** A run of members that are the same in both sequences, or that replace each other. */
export interface DiffRun<Before, After> {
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
  const [oldMembers, newMembers] = [before.values(), after.values()];
  for (const { type } of lcsDiff(before.map(key), after.map(key))) {
    const isSame = type === 'equal';
    if (runs.at(-1)?.isSame !== isSame) runs.push({ isSame, before: [], after: [] });
    const run = runs.at(-1)!;
    if (type !== 'insert') run.before.push(oldMembers.next().value!);
    if (type !== 'delete') run.after.push(newMembers.next().value!);
  }
  return runs;
}
