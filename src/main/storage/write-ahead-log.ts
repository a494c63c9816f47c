import { randomInt } from 'node:crypto';
import { closeSync, openSync, readSync, renameSync, statSync } from 'node:fs';
import Sqlite from 'better-sqlite3';

/*
 * What is written stands in a log beside the database before it goes into it. A killed program leaves the log behind,
 * and SQLite would carry it over into any file that lies there next, also into a copy that the writer has put back, and
 * so destroy it. Therefore each log begins with the number of the file that it belongs to: the database has a new one
 * whenever a log begins, and nothing is written into it until that log ends.
 *
 * The number is the schema version in the file's header. Nobody minds which it is, as long as it changes.
 */

const logOf = (path: string) => `${path}-wal`;
const asideOf = (path: string) => `${path}-wal-aside`;

/** In bytes. SQLite itself would end a log at this length, but begin the next one without a number. */
const LONGEST_LOG = 4_000_000;
const TIME_BETWEEN_LOOKS = 1000;

/** For a database that was opened just now, until it is closed. What goes wrong later is told to `warn`. */
export function keepLog(sqlite: Sqlite.Database, warn: (error: unknown) => void): void {
  sqlite.pragma('wal_autocheckpoint = 0');
  const length = () => sizeOf(logOf(sqlite.name));
  if (length() > 0) beginLog(sqlite);
  else writeNumber(sqlite, sqlite.pragma('schema_version', { simple: true }) as number);
  const look = () => {
    if (!sqlite.open) return clearInterval(timer);
    if (sqlite.inTransaction || length() <= LONGEST_LOG) return;
    try {
      beginLog(sqlite);
    } catch (error) {
      warn(error);
    }
  };
  const timer = setInterval(look, TIME_BETWEEN_LOOKS).unref();
}

/** From now on, the copies that were made of the file have another number than it. */
export function renumber(path: string): void {
  setForeignLogAside(path);
  const sqlite = new Sqlite(path);
  try {
    beginLog(sqlite);
  } finally {
    sqlite.close();
  }
}

/** Ends the log and begins another. */
export function beginLog(sqlite: Sqlite.Database): void {
  const number = randomInt(1, 2 ** 31);
  writeNumber(sqlite, number);
  sqlite.pragma('wal_checkpoint(TRUNCATE)');
  writeNumber(sqlite, number);
}

function writeNumber(sqlite: Sqlite.Database, number: number): void {
  sqlite.unsafeMode(true);
  sqlite.pragma(`schema_version = ${number}`);
  sqlite.unsafeMode(false);
}

/**
 * Before the database is opened: a log that belongs to another file goes aside, and comes back with its own file. True
 * when one has gone.
 */
export function setForeignLogAside(path: string): boolean {
  const [log, aside] = [logOf(path), asideOf(path)];
  const isForeign = belongsTo(path, log) === false;
  if (isForeign) renameSync(log, aside);
  else if (sizeOf(log) === 0 && belongsTo(path, aside)) renameSync(aside, log);
  return isForeign;
}

/** Undefined when there is no log, or one that an older program began: nobody can tell. */
function belongsTo(path: string, log: string): boolean | undefined {
  if (sizeOf(log) <= LOG_HEADER) return;
  const number = withFile(path, (file) => numberOn(file, 0));
  // A database that begins anew has no use for any log.
  if (number === undefined) return false;
  return withFile(log, numbersIn)?.has(number);
}

const SCHEMA_VERSION = 40;
const LOG_HEADER = 32;
const FRAME_HEADER = 24;

/**
 * The numbers that the file may have by now: the first one, and those of pages that were on their way into it. A log
 * with a number begins with the first page alone.
 */
function numbersIn(log: Bytes): Set<number> | undefined {
  const header = log(0, LOG_HEADER + FRAME_HEADER);
  const isNumbered = header?.readUInt32BE(LOG_HEADER) === 1 && header.readUInt32BE(LOG_HEADER + 4) > 0;
  if (!isNumbered) return;
  const pageSize = header.readUInt32BE(8);
  const salt = header.subarray(16, 24);
  const numbers = new Set<number>();
  for (let at = LOG_HEADER; ; at += FRAME_HEADER + pageSize) {
    const frame = log(at, FRAME_HEADER);
    if (!frame?.subarray(8, 16).equals(salt)) return numbers;
    if (frame.readUInt32BE(0) === 1) numbers.add(numberOn(log, at + FRAME_HEADER)!);
  }
}

const numberOn = (file: Bytes, page: number) => file(page + SCHEMA_VERSION, 4)?.readUInt32BE();

/** Undefined where the file has ended. */
type Bytes = (position: number, length: number) => Buffer | undefined;

function withFile<Result>(path: string, read: (bytes: Bytes) => Result): Result | undefined {
  if (sizeOf(path) === 0) return;
  const file = openSync(path, 'r');
  try {
    return read((position, length) => {
      const bytes = Buffer.alloc(length);
      return readSync(file, bytes, 0, length, position) === length ? bytes : undefined;
    });
  } finally {
    closeSync(file);
  }
}

const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0;
