import { asc, count, desc, type SQL, type SQLWrapper, sql } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { z } from 'zod';
import type { ListParams, ListResult, SortOrder } from '#shared/records/common';
import { foldText } from '#shared/text-occurrences';
import type { Connection } from '../storage/database';
import { logger } from '../storage/logging';

const log = logger.child('RECORDS');

/** How one kind of record is listed when the request does not say, and how far it may go. */
export interface ListRules {
  sortable: Record<string, SQLiteColumn | SQL>;
  sort: { field: string; order: SortOrder };
  perPage: number;
  maxPerPage: number;
  /** The order in which the rows were made, for a list that reads other tables along. */
  made?: SQL;
}

/** The part of a query that a list request decides; it fits `findMany` as it is. */
export type PageQuery = {
  where: SQL | undefined;
  orderBy: SQL;
  limit: number;
  offset: number;
};

export function listPage<Row>(
  connection: Connection,
  table: SQLiteTable,
  rules: ListRules,
  params: ListParams<unknown>,
  where: SQL | undefined,
  read: (page: PageQuery) => Row[],
): ListResult<Row> {
  const page = Math.max(1, whole(params.page ?? params.pagination?.page, 1));
  const wanted = whole(params.perPage ?? params.pagination?.perPage, rules.perPage);
  const limit = Math.min(rules.maxPerPage, Math.max(1, wanted));
  const data = read({ where, orderBy: ordering(rules, params), limit, offset: (page - 1) * limit });
  const total = connection.select({ rows: count() }).from(table).where(where).get()!.rows;
  return { data, total };
}

function ordering({ sortable, sort, made = sql`rowid` }: ListRules, params: ListParams<unknown>): SQL {
  const field = params.sort?.field ?? sort.field;
  const column = Object.hasOwn(sortable, field) ? sortable[field]! : sortable[sort.field]!;
  const other = sort.order === 'ASC' ? 'DESC' : 'ASC';
  const order = params.sort?.order === other ? other : sort.order;
  // What is equal stands in the order in which it was made, whoever asks.
  return order === 'ASC' ? sql`${asc(column)}, ${made}` : sql`${desc(column)}, ${made} desc`;
}

const alphabet = new Intl.Collator();

/** For `sortable`, as a writer sorts names: the database knows numbers of characters, not alphabets. */
export function byAlphabet(connection: Connection, id: SQLiteColumn, name: SQLiteColumn): SQL {
  const rows = connection.select({ id, name }).from(id.table).all() as { id: string; name: string }[];
  const ids = rows.sort((one, other) => alphabet.compare(one.name, other.name)).map(({ id }) => id);
  return sql`(SELECT key FROM json_each(${JSON.stringify(ids)}) WHERE value = ${id})`;
}

/** Whether a name contains what the writer typed, with capitals or without, and with any apostrophe. */
export const contains = (name: SQLWrapper, typed: string) =>
  sql`folded(${name}) like ${`%${foldText(typed, false)}%`}`;

function whole(value: unknown, absent: number): number {
  const number = Math.trunc(Number(value ?? absent));
  return Number.isFinite(number) ? number : absent;
}

/** One damaged row hides one thing, not the shelf on which it stands. */
export function readEach<Row, Item>(rows: Row[], read: (row: Row) => Item): Item[] {
  return rows.flatMap((row) => {
    try {
      return [read(row)];
    } catch {
      return [];
    }
  });
}

/** Checks a stored row before it leaves the program. A damaged one is described on the error console. */
export function readRow<Schema extends z.ZodType>(
  schema: Schema,
  entity: string,
  row: unknown,
): z.output<Schema> {
  const result = schema.safeParse(row);
  if (result.success) return result.data;
  const message = `Invalid ${entity} row from DB`;
  log.error(`${message}:`, JSON.stringify(z.treeifyError(result.error)));
  throw new Error(message);
}
