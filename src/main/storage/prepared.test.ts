/*
 * Checks that a prepared query is built once for each database object and then reused, inside a
 * transaction as well as outside it, while each call still gets the rows for its own ids.
 */
import { expect, it } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { isOneOf, prepared, type Value } from './prepared';
import { seriesTable } from './schema';

it('builds a query once for each database and its transactions', () => {
  let builds = 0;
  const titlesOf = prepared((db, ids: Value<string[]>) => {
    builds += 1;
    return db.select({ title: seriesTable.title }).from(seriesTable).where(isOneOf(seriesTable.id, ids));
  });
  for (const title of ['One', 'Other']) {
    const { db } = createTestDatabase();
    const inTransaction = db.transaction(() => {
      db.insert(seriesTable).values({ id: 'series', title }).run();
      return titlesOf(db, ['series', 'none']);
    });
    expect([inTransaction, titlesOf(db, ['series']), titlesOf(db, [])]).toEqual([
      [{ title }],
      [{ title }],
      [],
    ]);
  }
  // Each of the two databases runs the query three times, so six runs share two builds.
  expect(builds).toBe(2);
});
