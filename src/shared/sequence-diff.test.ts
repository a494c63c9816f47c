/*
 * Checks `lcsDiff` on three kinds of input: many short random sequences, long ones that exceed the
 * table limit, and a short one against a very long one. Leaving out the insertions must give back
 * the old sequence, and leaving out the deletions the new one. The number of equal steps then
 * shows whether the diff is also as short as expected.
 */
import { expect, test } from 'vitest';
import { createRandom } from '../../test/support/seeded-random';
import { lcsDiff } from './sequence-diff';

test('the diff converts one sequence to the other and keeps the longest common subsequence', () => {
  const dice = createRandom(5);
  for (let round = 0; round < 300; round += 1) {
    const letters = 'abcdefghijklmnopqrst'.slice(0, 2 + dice.below(18)).split('');
    const write = () => Array.from({ length: dice.below(200) }, () => dice.pick(letters));
    const left = write();
    // Odd rounds compare unrelated sequences. Even rounds edit the left one by dropping, keeping
    // or replacing letters.
    const right =
      round % 2
        ? write()
        : left.flatMap((letter) => [[], letter, letter, dice.pick(letters)][dice.below(4)]!);

    const steps = lcsDiff(left, right);
    const without = (leftOut: string) =>
      steps.filter(({ type }) => type !== leftOut).map(({ value }) => value);
    expect([without('insert'), without('delete')]).toEqual([left, right]);

    // Computes the expected length separately, with one row of the usual table. After each letter,
    // `common[at]` is the longest common length of the letters so far and `right` up to `at`.
    // `before` keeps the value diagonally above, which the row has already overwritten.
    let common = right.map(() => 0);
    for (const letter of left) {
      let [before, last] = [0, 0];
      common = common.map((above, at) => {
        last = letter === right[at] ? before + 1 : Math.max(above, last);
        before = above;
        return last;
      });
    }
    expect(steps.filter(({ type }) => type === 'equal').length).toBe(common.at(-1) ?? 0);
  }
});

test('long sequences are compared in parts, and unrelated ones are replaced completely', () => {
  const words = (count: number, write: (at: number) => string) =>
    Array.from({ length: count }, (_, at) => write(at));
  const left = words(9000, (at) => (at % 9 ? 'the' : `word ${at}`));
  // Of the 900 places divisible by 10, the 450 divisible by 20 lose their word and the other 450
  // gain one after it. That makes 900 changes.
  const right = left.flatMap((word, at) => (at % 10 ? word : at % 20 ? [] : [word, `new ${at}`]));
  const steps = lcsDiff(left, right);
  const without = (leftOut: string) => steps.filter(({ type }) => type !== leftOut).map(({ value }) => value);
  expect([without('insert'), without('delete')]).toEqual([left, right]);
  expect(steps.filter(({ type }) => type !== 'equal')).toHaveLength(900);

  // No value is shared, so there is nothing to split at: 9000 deletions and 9000 insertions.
  const other = words(9000, (at) => `other ${at}`);
  expect(lcsDiff(left, other)).toHaveLength(18_000);
});

test('a whole novel can be inserted between two other changes', () => {
  const words = (count: number, name: string) => Array.from({ length: count }, (_, at) => `${name} ${at}`);
  const [scene, novel] = [words(60, 'old'), words(140_000, 'new')];
  // The changed words at both ends keep the equal parts from being skipped there. The 29 words on
  // each side of the novel must survive, which makes 58.
  const later = ['changed', ...scene.slice(1, 30), ...novel, ...scene.slice(30, 59), 'changed'];
  expect(lcsDiff(scene, later).filter(({ type }) => type === 'equal')).toHaveLength(58);
});
