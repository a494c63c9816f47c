import type Sqlite from 'better-sqlite3';

const CACHE_SIZE = 300;

/**
 * The database with a cache of prepared statements. Preparing one takes longer than running it, above all where
 * triggers follow a write.
 */
export function withStatementCache(sqlite: Sqlite.Database): Sqlite.Database {
  const cache = new Map<string, Sqlite.Statement>();
  const prepare = (source: string) => {
    const statement = cache.get(source) ?? withFullGet(sqlite.prepare(source));
    cache.delete(source);
    cache.set(source, statement);
    if (cache.size > CACHE_SIZE) cache.delete(cache.keys().next().value!);
    // The last caller may have asked for another row format.
    return statement.reader ? statement.raw(false).pluck(false) : statement;
  };
  return Object.create(sqlite, { prepare: { value: prepare } });
}

/**
 * Lets `get` run a writing statement to its end. Otherwise it stops at the first row, the commit happens later, and an
 * error such as a full disk is not reported.
 */
function withFullGet(statement: Sqlite.Statement): Sqlite.Statement {
  if (statement.reader && !statement.readonly) statement.get = (...values) => statement.all(...values)[0];
  return statement;
}
