/*
 * Checks how a drop becomes new orders of ids, without a browser. Plain objects stand in for the
 * lists on the page, since the code under test asks a list only for its closest parent element and
 * that element's id. The first table covers drops that move an item, the second those that must
 * give null.
 */
import { expect, test } from 'vitest';
import { readDrop } from './structure-drops';

const chapters = [
  { id: 'one', itemIds: ['a', 'b', 'c'] },
  { id: 'two', itemIds: ['d'] },
];

/** A sortable list in the card of a chapter, or outside of any card. */
const listOf = (id?: string) =>
  ({ closest: () => (id ? { getAttribute: () => id } : null) }) as unknown as HTMLElement;

/**
 * The drop is read while the tables are built, so each row already contains the finished result.
 */
const drop = (from: string | undefined, oldIndex: number, to: string | undefined, newIndex: number) =>
  readDrop({ from: listOf(from), oldIndex, to: listOf(to), newIndex }, chapters, 'data-chapter-id');

test.each([
  ['within its list', drop('one', 0, 'one', 2), { itemId: 'a', toOrder: ['b', 'c', 'a'] }],
  [
    'into another list',
    drop('one', 1, 'two', 0),
    { itemId: 'b', fromOrder: ['a', 'c'], toOrder: ['b', 'd'] },
  ],
])('an item moves %s', (_, move, expected) => expect(move).toMatchObject(expected));

test.each([
  ['back to its place', drop('one', 1, 'one', 1)],
  ['outside of any chapter', drop('one', 0, undefined, 0)],
  ['from a place that is empty by now', drop('two', 4, 'one', 0)],
])('a drop %s changes nothing', (_, move) => expect(move).toBeNull());
