import { randomUUID } from 'node:crypto';
import { sql } from 'drizzle-orm';
import { customType, integer, text } from 'drizzle-orm/sqlite-core';
import { parseJson } from '#shared/documents/nesting-limit';
import type { EntityState } from '#shared/records/common';

/** A UUID that begins with the time. New rows are then neighbours in the index, and a save changes few of its pages. */
export function generateUniqueString(): string {
  const time = Date.now().toString(16).padStart(12, '0');
  return `${time.slice(0, 8)}-${time.slice(8)}-7${randomUUID().slice(15)}`;
}

export const idColumn = () => text('id').primaryKey().$defaultFn(generateUniqueString);

export const stateColumn = <Other extends string = never>() =>
  text('state').$type<EntityState | Other>().notNull().default('active');

export const positionColumn = () => integer('position').notNull().default(0);

export const flagColumn = (name: string) => integer(name, { mode: 'boolean' });

/** New rows get the present time as text, which `openDatabase` provides in the program's own format. */
export const timeColumn = (name: string) => text(name).notNull().default(sql`present_time()`);

export const timestamps = () => ({
  createdAt: timeColumn('created_at'),
  updatedAt: timeColumn('updated_at'),
});

// Damaged JSON is read as an empty value, so that one bad row does not break a whole list.

/** Reads damaged or empty JSON as an empty object. */
export const jsonObjectColumn = <Value extends object>(name: string) =>
  jsonColumn<Value>(name, { empty: () => ({}), accepts: () => true });

/** Reads damaged or empty JSON, and anything that is no list, as an empty list. */
export const jsonArrayColumn = <Item>(name: string) =>
  jsonColumn<Item[]>(name, { empty: () => [], accepts: Array.isArray });

/** Reads damaged or empty JSON as null. */
export const jsonOrNullColumn = <Value>(name: string) =>
  jsonColumn<Value>(name, { empty: () => null, accepts: () => true });

interface JsonKind {
  empty(): unknown;
  accepts(value: unknown): boolean;
}

function jsonColumn<Value>(name: string, kind: JsonKind) {
  const accepted = (value: unknown) => (kind.accepts(value) ? value : kind.empty());

  function read(stored: unknown): unknown {
    // Other programs can store bytes in a text column.
    if (typeof stored !== 'string') return accepted(stored);
    const json = stored.trim();
    // Older versions stored the text "undefined" for a missing value.
    if (json === '' || json === 'undefined') return kind.empty();
    const value = parseJson(json);
    return value === undefined ? kind.empty() : accepted(value);
  }

  function write(value: unknown): string | null {
    try {
      const json = JSON.stringify(accepted(value));
      if (json !== undefined && json !== 'null') return json;
    } catch {
      // A value that cannot be encoded is stored as an empty one.
    }
    const empty = kind.empty();
    return empty === null ? null : JSON.stringify(empty);
  }

  return customType<{ data: Value; driverData: string | null }>({
    dataType: () => 'text',
    fromDriver: (stored) => read(stored) as Value,
    toDriver: write,
  })(name);
}
