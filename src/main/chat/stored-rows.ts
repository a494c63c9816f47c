import { and, eq, getTableColumns, inArray, sql } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { z } from 'zod';
import type { ListResult } from '#shared/records/common';
import { readEach, readRow } from '../records/listing';
import type { Database } from '../storage/database';

interface Kind<Row, Fields extends z.ZodRawShape> {
  table: SQLiteTable & { id: SQLiteColumn };
  record: z.ZodType<Row>;
  input: z.ZodObject<Fields>;
  /** The name of a row in error messages. */
  name: string;
}

/** Builds the class that reads and writes one table of the chats. Its lists are in the order of creation. */
export function storedRows<Row, Fields extends z.ZodRawShape>({
  table,
  record,
  input,
  name,
}: Kind<Row, Fields>) {
  type Input = z.input<z.ZodObject<Fields>>;
  const read = (row: unknown): Row => readRow(record, name, row);

  return class {
    constructor(readonly db: Database) {}

    /** A field of the filter may have several values. Empty ones and unknown fields are ignored. */
    list(filter: { [Field in keyof Fields]?: string | string[] } = {}): ListResult<Row> {
      const columns = getTableColumns(table);
      const conditions = Object.entries(filter).flatMap(([field, value]) =>
        value && columns[field] ? inArray(columns[field], [value].flat()) : [],
      );
      const rows = this.db
        .select()
        .from(table)
        .where(and(...conditions));
      // Not by date, because the clock may have been set back.
      const data = readEach(rows.orderBy(sql`rowid`).all(), read);
      return { data, total: data.length };
    }

    getOne(id: string): Row | null {
      const row = this.db.select().from(table).where(eq(table.id, id)).get();
      return row ? read(row) : null;
    }

    create(data: Input): Row {
      const now = new Date().toISOString();
      const row = { ...input.parse(data), createdAt: now, updatedAt: now };
      return read(this.db.insert(table).values(row).returning().get());
    }

    update(id: string, patch: Partial<Input>): Row {
      const changes = { ...input.partial().parse(patch), updatedAt: new Date().toISOString() };
      const row = this.db.update(table).set(changes).where(eq(table.id, id)).returning().get();
      if (!row) throw new Error(`The ${name} was not found.`);
      return read(row);
    }

    deleteMany(ids: string[]): Row[] {
      return this.db.delete(table).where(inArray(table.id, ids)).returning().all().map(read);
    }
  };
}
