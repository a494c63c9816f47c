import { changesBetween } from '#shared/sequence-diff';

/** A part of two sequences: it stands in both, or one side has taken the other's place. */
export interface Stretch<Before, After> {
  isSame: boolean;
  before: Before[];
  after: After[];
}

/** Two sequences side by side, told apart by what `key` says of their members. */
export function stretchesOf<Before, After>(
  before: Before[],
  after: After[],
  key: (member: Before | After) => string,
): Stretch<Before, After>[] {
  const stretches: Stretch<Before, After>[] = [];
  let [at, now] = [0, 0];
  const add = (isSame: boolean, to: number, end: number) => {
    if (at < to || now < end)
      stretches.push({ isSame, before: before.slice(at, to), after: after.slice(now, end) });
    [at, now] = [to, end];
  };
  for (const { from, to, start, end } of changesBetween(before.map(key), after.map(key))) {
    add(true, from, start);
    add(false, to, end);
  }
  add(true, before.length, after.length);
  return stretches;
}
