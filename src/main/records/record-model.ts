import { and, eq, getTableColumns, type SQL } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { z } from 'zod';
import { GoneError } from '#shared/errors';
import type { ListParams, ListResult } from '#shared/records/common';
import type { Connection, Database } from '../storage/database';
import { type ListRules, listPage, type RowQuery, readEach, readRow } from './listing';

/** A kind of records, which are the rows of one table. */
export interface RecordKind<Item> extends ListRules {
  table: SQLiteTable & { id: SQLiteColumn };
  schema: z.ZodType<Item>;
  /** The name of a record in error messages. */
  name: string;
  /** The condition for the records that are listed at all. */
  listed?: SQL;
  /** The fields whose values a list request can ask for. */
  filters?: string[];
}

/** Lists and reads the records of one kind. Damaged ones are left out of lists. */
export abstract class RecordModel<Item, Row extends object, Filter = unknown> {
  constructor(
    protected readonly db: Database,
    protected readonly kind: RecordKind<Item>,
  ) {}

  list(params: ListParams<Filter> = {}): ListResult<Item> {
    return listPage(this.db, this.kind, params, this.matching(params.filter ?? {}), (page) =>
      this.readAll(this.select(page)),
    );
  }

  getOne(id: string): Item | null {
    const [row] = this.select({ where: eq(this.kind.table.id, id) });
    return row ? this.read(row) : null;
  }

  protected matching(filter: Partial<Filter>): SQL | undefined {
    const { table, listed, filters = [] } = this.kind;
    const [columns, wanted] = [getTableColumns(table), filter as Record<string, unknown>];
    const given = filters.filter((field) => wanted[field]);
    return and(listed, ...given.map((field) => eq(columns[field]!, wanted[field])));
  }

  /** The rows from which records are read. Some kinds add rows of other tables. */
  protected select({ where, orderBy, limit = -1, offset = 0 }: RowQuery): Row[] {
    const { table } = this.kind;
    const rows = this.db.select().from(table).where(where);
    const sorted = rows.orderBy(orderBy ?? table.id).limit(limit);
    return sorted.offset(offset).all() as unknown[] as Row[];
  }

  protected readAll(rows: Row[]): Item[] {
    return readEach(rows, this.read);
  }

  protected readonly read = (row: object): Item => readRow(this.kind.schema, this.kind.name, row);

  protected find(connection: Connection, id: string): Row | undefined {
    const { table } = this.kind;
    return connection.select().from(table).where(eq(table.id, id)).get() as Row | undefined;
  }

  protected require(connection: Connection, id: string, purpose: 'update' | 'delete'): Row {
    const row = this.find(connection, id);
    if (!row) throw this.gone(purpose);
    return row;
  }

  protected gone(purpose: 'update' | 'delete'): GoneError {
    const { name } = this.kind;
    return new GoneError(`${name[0]!.toUpperCase()}${name.slice(1)} to ${purpose} not found`);
  }
}
