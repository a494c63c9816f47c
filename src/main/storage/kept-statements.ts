import type Sqlite from 'better-sqlite3';

const KEPT = 300;

/**
 * The same database, but what was prepared lately is not prepared again: that takes longer than running it, above all
 * where triggers follow a write.
 */
export function withKeptStatements(sqlite: Sqlite.Database): Sqlite.Database {
  const kept = new Map<string, Sqlite.Statement>();
  const prepare = (source: string) => {
    const statement = kept.get(source) ?? runToTheEnd(sqlite.prepare(source));
    kept.delete(source);
    kept.set(source, statement);
    if (kept.size > KEPT) kept.delete(kept.keys().next().value!);
    // Its rows may have been read as lists or as single values last time.
    return statement.reader ? statement.raw(false).pluck(false) : statement;
  };
  return Object.create(sqlite, { prepare: { value: prepare } });
}

/**
 * By itself `get` leaves a statement at its first row. What that has written is kept only then, and nobody hears when it
 * cannot be: on a full disk, for one.
 */
function runToTheEnd(statement: Sqlite.Statement): Sqlite.Statement {
  if (statement.reader && !statement.readonly) statement.get = (...values) => statement.all(...values)[0];
  return statement;
}
