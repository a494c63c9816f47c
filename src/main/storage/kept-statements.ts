import type Sqlite from 'better-sqlite3';

const KEPT = 300;

/**
 * The same database, but what was prepared lately is not prepared again: that takes longer than running it, above all
 * where triggers follow a write.
 */
export function withKeptStatements(sqlite: Sqlite.Database): Sqlite.Database {
  const kept = new Map<string, Sqlite.Statement>();
  const prepare = (source: string) => {
    const statement = kept.get(source) ?? sqlite.prepare(source);
    kept.delete(source);
    kept.set(source, statement);
    if (kept.size > KEPT) kept.delete(kept.keys().next().value!);
    // Its rows may have been read as lists or as single values last time.
    return statement.reader ? statement.raw(false).pluck(false) : statement;
  };
  return Object.create(sqlite, { prepare: { value: prepare } });
}
