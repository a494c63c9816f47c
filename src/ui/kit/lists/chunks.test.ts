/*
 * Checks that `chunksOf` keeps all 300 items in chunks of moderate size, and that an insertion
 * leaves the other chunks as they were.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { chunksOf } from './chunks';

const numbers = Array.from({ length: 300 }, (_, index) => index);
const sizes = (ids: string[]) => chunksOf(ids, (id) => id).map(({ items }) => items.length);

// As 20 and 301 share no factor, the last case also gives 300 different ids: 16 becomes 320 % 301
// = 19.
test.each([
  ['mixed', (number: number) => createHash('md5').update(`${number}`).digest('hex')],
  ['counted', (number: number) => `lore-${number}`],
  ['counted, in another order', (number: number) => `lore-${(number * 20) % 301}`],
] as const)('a list with %s ids is split into small chunks', (_, idOf) => {
  const cut = sizes(numbers.map(idOf));
  expect(cut.reduce((sum, size) => sum + size)).toBe(300);
  expect(Math.max(...cut)).toBeLessThan(50);
  expect(cut.length).toBeGreaterThan(15);
  expect(cut.length).toBeLessThan(75);
});

test('an added item changes at most two chunks', () => {
  const ids = numbers.map((number) => `lore-${number}`);
  const before = new Set(chunksOf(ids, (id) => id).map(({ items }) => items.join()));
  const after = chunksOf(ids.toSpliced(150, 0, 'new'), (id) => id);
  // The character codes of `new` add up to 330, and 330 % 8 is 2, so it ends no chunk. An id that
  // does could split one chunk into two.
  expect(after.filter(({ items }) => !before.has(items.join())).length).toBeLessThanOrEqual(2);
});
