import { closeSync, createReadStream, openSync, renameSync, rmSync } from 'node:fs';
import { finished } from 'node:stream/promises';
import Sqlite from 'better-sqlite3';
import { isNumbered } from './log-number';
import { yieldToEventLoop } from './slices';

/** Messages about rows that break a constraint. Such rows can still be read. */
const CONSTRAINT_MESSAGE = /value in |CHECK constraint/;

/** Checks the file table by table, with pauses for other work. */
export async function isDamaged(path: string): Promise<boolean> {
  // The tables are scattered over the file. Reading it once from start to end first is quicker on slow disks. If that
  // fails, so does the check below, which then tells why.
  await finished(createReadStream(path, { highWaterMark: 1_000_000 }).resume()).catch(() => {});
  const sqlite = new Sqlite(path, { readonly: true });
  try {
    for (const { name } of tablesOf(sqlite)) {
      const messages = sqlite
        .prepare(`PRAGMA quick_check(${quoted(name)})`)
        .pluck()
        .all() as string[];
      if (messages.some((message) => message !== 'ok' && !CONSTRAINT_MESSAGE.test(message))) return true;
      await yieldToEventLoop();
    }
    return false;
  } catch (error) {
    if (isDamageError(error)) return true;
    // A program was killed while it changed the file itself. SQLite undoes that when the database is opened for writing.
    if ((error as { code?: string }).code === 'SQLITE_READONLY_ROLLBACK') return false;
    throw error;
  } finally {
    sqlite.close();
  }
}

export const isDamageError = (error: unknown) =>
  /^SQLITE_(CORRUPT|NOTADB|IOERR_SHORT_READ)/.test((error as { code?: string }).code ?? '');

interface Part {
  name: string;
  sql: string;
}

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

function partsOf(sqlite: Sqlite.Database, condition: string): Part[] {
  const isOurs = `sql IS NOT NULL AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'`;
  return sqlite
    .prepare(`SELECT name, sql FROM sqlite_schema WHERE ${isOurs} AND ${condition}`)
    .all() as Part[];
}

const isVirtual = `sql LIKE 'CREATE VIRTUAL%'`;

/** The tables that hold rows. Those of search indexes are left out, since they are created with their index. */
function tablesOf(sqlite: Sqlite.Database): Part[] {
  const indexes = partsOf(sqlite, isVirtual).map(({ name }) => `${name}_`);
  const tables = partsOf(sqlite, `type = 'table' AND NOT ${isVirtual}`);
  return tables.filter(({ name }) => !indexes.some((index) => name.startsWith(index)));
}

/** Opens a file that may have been cut off. SQLite refuses one unless the list of its tables may be changed. */
function openDamaged(path: string): Sqlite.Database {
  const sqlite = new Sqlite(path, { readonly: true });
  sqlite.unsafeMode();
  sqlite.pragma('writable_schema = ON');
  return sqlite;
}

/** Copies everything that is readable in a damaged database to a new one. */
export function rescue(path: string, target: string): void {
  const unfinished = `${target}-unfinished`;
  rmSync(unfinished, { force: true });
  closeSync(openSync(unfinished, 'w', 0o600));
  const source = openDamaged(path);
  const copy = new Sqlite(unfinished);
  try {
    copy.pragma('auto_vacuum = INCREMENTAL');
    copy.pragma('foreign_keys = OFF');
    copy.transaction(() => {
      for (const { name, sql } of tablesOf(source)) {
        copy.exec(sql);
        // Texts may be missing in a search index. Without its state, the next start builds it again.
        if (!name.endsWith('_search_index_meta')) copyRows(source, copy, name);
      }
      for (const { name, sql } of partsOf(source, isVirtual)) {
        copy.exec(sql);
        copy.exec(`INSERT INTO ${quoted(name)} (${quoted(name)}) VALUES ('rebuild')`);
      }
      for (const { sql } of partsOf(source, `type <> 'table'`)) copy.exec(sql);
      copy.pragma(`user_version = ${source.pragma('user_version', { simple: true })}`);
      // The log of the damaged file must not be applied to the copy (`log-number.ts`).
      if (isNumbered(source)) copy.pragma('application_id = 1');
    })();
  } finally {
    source.close();
    copy.close();
  }
  renameSync(unfinished, target);
}

/** The search for further rows ends after this many missing row ids. */
const MAX_GAP = 100_000;

function copyRows(source: Sqlite.Database, copy: Sqlite.Database, table: string): void {
  const columns = source.pragma(`table_info(${quoted(table)})`) as {
    name: string;
    type: string;
    pk: number;
  }[];
  // An integer key is the row id itself.
  const hasIntegerKey = columns.some(({ type, pk }) => pk && type.toUpperCase() === 'INTEGER');
  const names = [...(hasIntegerKey ? [] : ['rowid']), ...columns.map(({ name }) => quoted(name))].join();
  const write = copy.prepare(
    `INSERT OR IGNORE INTO ${quoted(table)} (${names}) VALUES (${names.replace(/[^,]+/g, '?')})`,
  );
  const rows = `SELECT rowid, ${names} FROM ${quoted(table)}`;
  let last = 0;
  const take = ([rowId, ...values]: unknown[]) => {
    write.run(values);
    last = rowId as number;
  };
  const isComplete = attempt(() => {
    for (const row of source.prepare(`${rows} ORDER BY rowid`).raw().iterate()) take(row as unknown[]);
  });
  if (isComplete) return;
  // A damaged page stops the reading in order. Rows after it are looked up one by one by their ids.
  const byId = source.prepare(`${rows} WHERE rowid = ?`).raw();
  for (let rowId = last + 1; rowId - last < MAX_GAP; rowId += 1)
    attempt(() => {
      const row = byId.get(rowId) as unknown[] | undefined;
      if (row) take(row);
    });
}

/** Runs a step; false when it failed at a damaged page. */
function attempt(step: () => void): boolean {
  try {
    step();
    return true;
  } catch (error) {
    if (isDamageError(error)) return false;
    throw error;
  }
}
