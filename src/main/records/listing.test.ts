/*
 * Checks how novels are paged, sorted, filtered and read, through the story's `novels` model on a
 * test database. The table of cases and the last test share 30 rows, while both sorting tests
 * build their own database. The last test adds a damaged row to the shared one, so it has to run
 * after the cases that count 30.
 */
import { expect, it, vi } from 'vitest';
import type { ListParams } from '#shared/records/common';
import { createTestDatabase } from '../../../test/support/database';
import { buildStory } from '../app/story';
import { DeferredLogger } from '../storage/logging';
import { novelsTable } from '../storage/schema';

const handles = createTestDatabase();
const { db } = handles;
const { novels } = buildStory(handles);
/**
 * The padding keeps the text order of the dates equal to their time order, for seconds up to 59.
 */
const time = (second: number) => `2024-05-01T10:00:${String(second).padStart(2, '0')}.000Z`;
for (let index = 0; index < 30; index += 1) {
  const number = String(index).padStart(2, '0');
  // By character codes the lowercase "novel 00" would come last, so the ascending title case also
  // shows that case does not decide the order.
  const title = index === 0 ? `novel ${number}` : index === 3 ? `Novel ${number}: Вежа` : `Novel ${number}`;
  db.insert(novelsTable)
    .values({ title, tense: 'past', language: 'en', createdAt: time(index), updatedAt: time(index) })
    .run();
}

// The last number is the total before paging, 30 unless given. Page 2 with 5 rows skips 29 to 25
// and starts at 24. The query "n%7" finds 07, 17 and 27.
it.each<[string, ListParams, number, string, number?]>([
  ['the newest first', {}, 10, 'Novel 29'],
  ['a nested page', { pagination: { page: 2, perPage: 20 } }, 10, 'Novel 09'],
  [
    'the outer page size before the nested one',
    { perPage: 5, pagination: { page: 2, perPage: 9 } },
    5,
    'Novel 24',
  ],
  ['at least the first row', { page: -3, perPage: 0 }, 1, 'Novel 29'],
  ['no more than there is', { perPage: 10_000 }, 30, 'Novel 29'],
  ['a column in the other order', { sort: { field: 'title', order: 'ASC' } }, 10, 'novel 00'],
  ['the usual column for an unknown one', { sort: { field: 'constructor', order: 'ASC' } }, 10, 'novel 00'],
  ['the usual order for an unknown one', { sort: { field: 'title', order: 'asc' as 'ASC' } }, 10, 'Novel 29'],
  ['a part of the title', { filter: { q: 'NOVEL 1' } }, 10, 'Novel 19', 10],
  ['a part in any alphabet', { filter: { q: 'вежа ' } }, 1, 'Novel 03: Вежа', 1],
  ['a part with a wildcard', { filter: { q: 'n%7' } }, 3, 'Novel 27', 3],
])('lists %s', (_, params, length, first, total = 30) => {
  const list = novels.list(params);
  expect([list.data.length, list.data[0]!.title, list.total]).toEqual([length, first, total]);
});

it('sorts titles alphabetically', () => {
  const { novels } = buildStory(createTestDatabase());
  // Character codes would put "éclair" behind "Zebra".
  for (const title of ['Zebra', 'Яма', 'éclair', 'Їжак', 'Apple'])
    novels.create({ title, tense: 'past', language: 'en' });
  const { data } = novels.list({ sort: { field: 'title', order: 'ASC' } });
  expect(data.map(({ title }) => title)).toEqual(['Apple', 'éclair', 'Zebra', 'Їжак', 'Яма']);
});

it('sorts records with the same date in the order of creation, on every page', () => {
  const handles = createTestDatabase();
  const { novels } = buildStory(handles);
  // Direct inserts give all three rows equal dates, so only the tie-break by `rowid` can order
  // them.
  const made = { tense: 'past', language: 'en', createdAt: time(0), updatedAt: time(0) } as const;
  for (const title of ['One', 'Two', 'Three'])
    handles.db
      .insert(novelsTable)
      .values({ title, ...made })
      .run();
  const titleOf = (order: 'ASC' | 'DESC', page: number) =>
    novels.list({ page, perPage: 1, sort: { field: 'updatedAt', order } }).data[0]!.title;
  expect([1, 2, 3].map((page) => titleOf('DESC', page))).toEqual(['Three', 'Two', 'One']);
  expect([1, 2, 3].map((page) => titleOf('ASC', page))).toEqual(['One', 'Two', 'Three']);
});

it('leaves out a damaged row and logs the reason', () => {
  // The spy sits on the prototype because the listing code creates its logger when it is loaded.
  const report = vi.spyOn(DeferredLogger.prototype, 'error').mockImplementation(() => {});
  db.insert(novelsTable).values({ id: 'x', title: '', tense: 'past', language: 'en' }).run();
  expect(novels.list({ perPage: 100 }).data).toHaveLength(30);
  expect(() => novels.getOne('x')).toThrow('Invalid novel row from DB');
  // The list above has already logged this row, so the first call comes from there and not from
  // `getOne`.
  expect(report.mock.calls[0]).toEqual([
    'Invalid novel row from DB:',
    expect.stringContaining('Title is required'),
  ]);
});
