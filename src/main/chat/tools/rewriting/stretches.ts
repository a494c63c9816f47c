import { lcsDiff } from '#shared/sequence-diff';

/** A part of two sequences: it stands in both, or one side has taken the other's place. */
export interface Stretch<Before, After> {
  isSame: boolean;
  before: Before[];
  after: After[];
}

/** Comparing takes time with the product of the lengths. What is longer counts as replaced. */
const MOST_COMPARISONS = 4_000_000;

/** Two sequences side by side, told apart by what `key` says of their members. */
export function stretchesOf<Before, After>(
  before: Before[],
  after: After[],
  key: (member: Before | After) => string,
): Stretch<Before, After>[] {
  const [one, other] = [before.map(key), after.map(key)];
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && one[start] === other[start]) start += 1;
  let end = 0;
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end += 1;

  const stretches: Stretch<Before, After>[] = [];
  const rest = { before: [...before], after: [...after] };
  const add = (isSame: boolean, fromBefore: number, fromAfter: number) => {
    if (!fromBefore && !fromAfter) return;
    if (stretches.at(-1)?.isSame !== isSame) stretches.push({ isSame, before: [], after: [] });
    stretches.at(-1)!.before.push(...rest.before.splice(0, fromBefore));
    stretches.at(-1)!.after.push(...rest.after.splice(0, fromAfter));
  };
  add(true, start, start);
  const [went, came] = [one.slice(start, one.length - end), other.slice(start, other.length - end)];
  if (went.length * came.length > MOST_COMPARISONS) add(false, went.length, came.length);
  else
    for (const { type } of lcsDiff(went, came))
      add(type === 'equal', Number(type !== 'insert'), Number(type !== 'delete'));
  add(true, end, end);
  return stretches;
}
