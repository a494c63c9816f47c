import { and, eq, getTableColumns, type SQL } from 'drizzle-orm';
import type { z } from 'zod';
import { GoneError } from '#shared/errors';
import type { ListParams, ListResult } from '#shared/records/common';
import type { Database } from '../storage/database';
import { isOneOf, prepared, type Query, type Value } from '../storage/prepared';
import { type ListRules, listPage, readEach, readRow } from './listing';

/** A kind of records, which are the rows of one table. */
export interface RecordKind<Item> extends ListRules {
  schema: z.ZodType<Item>;
  /** The name of a record in error messages. */
  name: string;
  /** The condition for the records that are listed at all. */
  listed?: SQL;
  /** The fields with ids by which a list request can filter, such as `novelId`. */
  filters?: string[];
}

/** Lists and reads the records of one kind. Damaged ones are left out of lists. */
export abstract class RecordModel<Item extends { id: string }, Row extends object, Filter = unknown> {
  /** The rows from which records are read, with what `select` adds. */
  protected readonly fullRows = prepared((_, ids: Value<string[]>) =>
    this.select(isOneOf(this.kind.table.id, ids)),
  );
  private readonly rowWithId = prepared((db, id: Value<string>) =>
    db.select().from(this.kind.table).where(eq(this.kind.table.id, id)),
  );

  constructor(
    protected readonly db: Database,
    protected readonly kind: RecordKind<Item>,
  ) {}

  list(params: ListParams<Filter> = {}): ListResult<Item> {
    return listPage(this.db, this.kind, params, this.matching(params.filter ?? {}), (ids) =>
      this.readAll(this.fullRows(this.db, ids)),
    );
  }

  getOne(id: string): Item | null {
    const [row] = this.fullRows(this.db, [id]);
    return row ? this.read(row) : null;
  }

  protected matching(filter: Partial<Filter>): SQL | undefined {
    const { table, listed, filters = [] } = this.kind;
    const [columns, filterValues] = [getTableColumns(table), filter as Record<string, unknown>];
    const usedFilters = filters.filter((field) => filterValues[field]);
    return and(listed, ...usedFilters.map((field) => eq(columns[field]!, filterValues[field])));
  }

  /** The query for `fullRows`. Some kinds add rows of other tables. */
  protected select(where: SQL): Query<Row[]> {
    const { table } = this.kind;
    return this.db.select().from(table).where(where).orderBy(table.id) as unknown as Query<Row[]>;
  }

  protected readAll(rows: Row[]): Item[] {
    return readEach(rows, this.read);
  }

  protected readonly read = (row: object): Item => readRow(this.kind.schema, this.kind.name, row);

  /** The row of the record in its own table. */
  protected find(id: string): Row | undefined {
    return this.rowWithId(this.db, id)[0] as Row | undefined;
  }

  protected require(id: string, purpose: 'update' | 'delete'): Row {
    const row = this.find(id);
    if (!row) throw this.goneError(purpose);
    return row;
  }

  protected goneError(purpose: 'update' | 'delete'): GoneError {
    const { name } = this.kind;
    return new GoneError(`${name[0]!.toUpperCase()}${name.slice(1)} to ${purpose} not found`);
  }
}
