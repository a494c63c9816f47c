import { randomInt } from 'node:crypto';
import { closeSync, openSync, readSync, renameSync, statSync } from 'node:fs';
import Sqlite from 'better-sqlite3';

/*
 * Numbers that tie a write-ahead log to its database file. SQLite would apply the log that a killed program leaves to
 * any file that is there next, even a restored backup, and destroy it. The number is the schema version in the file's
 * header.
 */

const logOf = (path: string) => `${path}-wal`;
const asideOf = (path: string) => `${path}-wal-aside`;

/**
 * The size at which a new log begins. SQLite's automatic checkpoint is off, because it would begin a log without a
 * number. A checkpoint holds the main loop longer the longer the log is, and a reply that writes many scenes adds 12 MB
 * a second. So the size is small and looked at often.
 */
const MAX_LOG_BYTES = 2_000_000;
const CHECK_INTERVAL_MS = 100;

/** Takes over the checkpoints of a newly opened database until it is closed. Later errors go to `warn`. */
export function manageLog(sqlite: Sqlite.Database, warn: (error: unknown) => void): void {
  sqlite.pragma('wal_autocheckpoint = 0');
  const length = () => sizeOf(logOf(sqlite.name));
  let maxLength = MAX_LOG_BYTES;
  const checkLength = () => {
    if (!sqlite.open) return clearInterval(timer);
    if (length() <= maxLength) return;
    try {
      beginLog(sqlite);
    } catch (error) {
      warn(error);
    }
    // The log is still as long when the disk is full or another program reads the database. It may grow then before
    // the next attempt.
    maxLength = length() + MAX_LOG_BYTES;
  };
  const timer = setInterval(checkLength, CHECK_INTERVAL_MS).unref();
  if (length() > 0) beginLog(sqlite);
  else repeatNumber(sqlite);
}

/** Gives a database a new number, so that its log is never applied to older copies of the file. */
export function renumberDatabase(path: string): void {
  setForeignLogAside(path);
  const sqlite = new Sqlite(path);
  try {
    beginLog(sqlite);
  } finally {
    sqlite.close();
  }
}

/**
 * Writes the log into the database and begins a new one. The number is written twice: the checkpoint brings the first into
 * the database file, and the second begins the new log.
 */
export function beginLog(sqlite: Sqlite.Database): void {
  // While another program reads the database, such as a backup, the file keeps its old number. The log must contain that
  // too, or the next start would take it for a foreign one.
  if (sizeOf(logOf(sqlite.name)) === 0) repeatNumber(sqlite);
  const number = randomInt(1, 2 ** 31);
  writeNumber(sqlite, number);
  // By default SQLite waits five seconds for such a reader, and the whole program with it.
  const timeout = sqlite.pragma('busy_timeout', { simple: true });
  sqlite.pragma('busy_timeout = 0');
  try {
    sqlite.pragma('wal_checkpoint(TRUNCATE)');
  } finally {
    sqlite.pragma(`busy_timeout = ${timeout}`);
  }
  writeNumber(sqlite, number);
}

/** Begins an empty log with the number that the database file has. */
function repeatNumber(sqlite: Sqlite.Database): void {
  writeNumber(sqlite, sqlite.pragma('schema_version', { simple: true }) as number);
}

function writeNumber(sqlite: Sqlite.Database, number: number): void {
  // SQLite otherwise ignores a change of the schema version.
  sqlite.unsafeMode(true);
  sqlite.pragma(`schema_version = ${number}`);
  sqlite.unsafeMode(false);
}

/**
 * Moves a log aside that belongs to another database, and brings it back with that database. Call it before opening the
 * database; true when a log was moved aside.
 */
export function setForeignLogAside(path: string): boolean {
  const [log, logAside] = [logOf(path), asideOf(path)];
  const isForeign = belongsTo(path, log) === false;
  if (isForeign) renameSync(log, logAside);
  else if (sizeOf(log) === 0 && belongsTo(path, logAside)) renameSync(logAside, log);
  return isForeign;
}

/**
 * Whether a log belongs to the database; undefined without a log, or with one of an older program, which has no number.
 */
function belongsTo(path: string, log: string): boolean | undefined {
  if (sizeOf(log) <= LOG_HEADER) return;
  const number = withFile(path, (file) => numberOn(file, 0));
  // An empty database cannot use any log.
  if (number === undefined) return false;
  return withFile(log, numbersIn)?.has(number);
}

const SCHEMA_VERSION = 40;
const LOG_HEADER = 32;
const FRAME_HEADER = 24;

/**
 * The database numbers in a log: a checkpoint that was interrupted may have written any of them to the file. Undefined
 * for a log without a number, which does not begin with page 1 alone.
 */
function numbersIn(log: Bytes): Set<number> | undefined {
  const header = log(0, LOG_HEADER + FRAME_HEADER);
  // The first frame must contain page 1 and end its transaction.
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

/** Reads bytes at a position; undefined beyond the end of the file. */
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
