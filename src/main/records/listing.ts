import { asc, count, desc, getTableColumns, type SQL, type SQLWrapper, sql } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { z } from 'zod';
import type { ListParams, ListResult, SortOrder } from '#shared/records/common';
import { foldText } from '#shared/text-occurrences';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';

const log = logger.child('RECORDS');

/** The defaults and limits for lists of a record type. */
export interface ListRules {
  table: SQLiteTable & { id: SQLiteColumn };
  /** The fields by which a page can sort. */
  sortable: string[];
  /** The field that is sorted by the alphabet. The database itself would sort by character codes. */
  alphabetical?: string;
  sort: { field: string; order: SortOrder };
  perPage: number;
  /** The default is 500. */
  maxPerPage?: number;
}

/** Finds the ids of the requested records. `read` returns these records in any order, without damaged ones. */
export function listPage<Item extends { id: string }>(
  db: Database,
  rules: ListRules,
  params: ListParams<unknown>,
  where: SQL | undefined,
  read: (ids: string[]) => Item[],
): ListResult<Item> {
  const page = Math.max(1, toInteger(params.page ?? params.pagination?.page, 1));
  const perPage = toInteger(params.perPage ?? params.pagination?.perPage, rules.perPage);
  const limit = Math.min(rules.maxPerPage ?? 500, Math.max(1, perPage));
  const ids = db
    .select({ id: rules.table.id })
    .from(rules.table)
    .where(where)
    .orderBy(ordering(db, rules, params))
    .limit(limit)
    .offset((page - 1) * limit)
    .all()
    .map((row) => row.id as string);
  const items = new Map(read(ids).map((item) => [item.id, item]));
  const total = db.select({ rows: count() }).from(rules.table).where(where).get()!.rows;
  return { data: ids.flatMap((id) => items.get(id) ?? []), total };
}

function ordering(
  db: Database,
  { table, sortable, alphabetical, sort }: ListRules,
  params: ListParams<unknown>,
): SQL {
  const field = sortable.find((name) => name === params.sort?.field) ?? sort.field;
  const column = getTableColumns(table)[field]!;
  const value = field === alphabetical ? byAlphabet(db, table, column) : column;
  const order = ['ASC', 'DESC'].find((name) => name === params.sort?.order) ?? sort.order;
  // Rows with equal values are sorted by their creation, so that the order is always the same.
  return order === 'ASC' ? sql`${asc(value)}, rowid` : sql`${desc(value)}, rowid desc`;
}

/** The order of creation. The `rowid` would not keep it, since a deleted row gets a new one when an undo restores it. */
export const byCreation = ({ createdAt, id }: Record<string, SQLiteColumn>) => [asc(createdAt!), asc(id!)];

/** The place of each name in the alphabet. Of rows with the same name, the newest comes first. */
function byAlphabet(db: Database, table: ListRules['table'], name: SQLiteColumn): SQL {
  const rows = db
    .select({ id: table.id, name })
    .from(table)
    .orderBy(...byCreation(getTableColumns(table)))
    .all() as { id: string; name: string }[];
  const alphabet = new Intl.Collator();
  const ids = rows
    .reverse()
    .sort((one, other) => alphabet.compare(one.name, other.name))
    .map(({ id }) => id);
  return sql`(SELECT key FROM json_each(${JSON.stringify(ids)}) WHERE value = ${table.id})`;
}

/**
 * Whether a name contains the typed text, regardless of upper case and the kind of apostrophe. In the typed text, "_"
 * stands for any character and "%" for any number of them.
 */
export const contains = (name: SQLWrapper, query: string) =>
  sql`folded(${name}) like ${`%${foldText(query.trim())}%`}`;

function toInteger(value: unknown, absent: number): number {
  const number = Math.trunc(Number(value ?? absent));
  return Number.isFinite(number) ? number : absent;
}

/** Reads the rows and leaves out damaged ones. */
export function readEach<Row, Item>(rows: Row[], read: (row: Row) => Item): Item[] {
  return rows.flatMap((row) => {
    try {
      return [read(row)];
    } catch {
      return [];
    }
  });
}

/** Validates a stored row. A damaged row is logged and throws an error. */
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
