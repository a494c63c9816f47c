import { type Placeholder, type SQL, type SQLWrapper, sql } from 'drizzle-orm';
import type { Database } from './database';

/** A value in a prepared query, which is passed when the query runs. */
export type Value<Type> = Placeholder<string, Type>;
export type Values<Types> = { [Name in keyof Types]: Value<Types[Name]> };

export interface Query<Rows> {
  prepare(): Prepared<Rows>;
}

interface Prepared<Rows> {
  all(values: Record<string, unknown>): Rows;
}

/**
 * Returns a function that runs a query with the given values. The query is built and prepared only once for each
 * database, since that takes longer than running it.
 */
export function prepared<Types extends unknown[], Rows>(
  build: (db: Database, ...values: Values<Types>) => Query<Rows>,
): (db: Database, ...values: Types) => Rows {
  const queries = new WeakMap<Database, Prepared<Rows>>();
  return (db, ...values) => {
    const placeholders = () => values.map((_, index) => sql.placeholder(String(index))) as never;
    const query = queries.get(db) ?? build(db, ...placeholders()).prepare();
    queries.set(db, query);
    return query.all(Object.fromEntries(values.entries()));
  };
}

/** Whether a column has one of the values. They are passed as one JSON value, so that any number fits one statement. */
export function isOneOf(column: SQLWrapper, values: string[] | Value<string[]>): SQL {
  const json = sql.param(values, { mapToDriverValue: JSON.stringify });
  return sql`${column} in (select value from json_each(${json}))`;
}
