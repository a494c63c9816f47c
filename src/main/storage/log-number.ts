import { randomInt } from 'node:crypto';
import {
  closeSync,
  existsSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import type { Database } from 'better-sqlite3';

/*
 * SQLite applies the log that a killed program leaves to any file that is there next, even a restored backup, and
 * destroys it. So each start gives the database a new number (its `application_id`), and a small file beside the log
 * says to which number it belongs.
 */

const logOf = (path: string) => `${path}-wal`;
const numberFileOf = (path: string) => `${logOf(path)}-number`;

/** The position of the `application_id` in a SQLite file. */
const NUMBER_POSITION = 68;

/** Whether the database has a number. It gets the first one when it has its initial data. */
export const isNumbered = (sqlite: Database) => sqlite.pragma('application_id', { simple: true }) !== 0;

export function renumberDatabase(sqlite: Database): void {
  // 0 stands for a database without a number, and 1 for a rescued copy (`damage.ts`).
  const number = randomInt(2, 2 ** 31);
  // While the number is on its way into the file, the log counts as that of any file.
  writeFileSync(numberFileOf(sqlite.name), '', { flush: true });
  sqlite.pragma(`application_id = ${number}`);
  const [{ log, checkpointed }] = sqlite.pragma('wal_checkpoint') as [{ log: number; checkpointed: number }];
  // Another program that reads the database can keep the number out of the file.
  if (log === checkpointed) writeFileSync(numberFileOf(sqlite.name), `${number}`, { flush: true });
}

/** Call it after closing a database. A backup must not bring a number along that would claim another file's log. */
export function removeUnusedNumber(path: string): void {
  if (!existsSync(logOf(path))) rmSync(numberFileOf(path), { force: true });
}

/** Moves a log aside that belongs to another file, and brings it back with that file. Call it before opening a file. */
export function setForeignLogAside(path: string): void {
  const log = logOf(path);
  const owner = existsSync(numberFileOf(path)) && readFileSync(numberFileOf(path), 'utf8');
  const number = readNumber(path);
  if (owner && owner !== `${number}`) {
    if (existsSync(log)) renameSync(log, `${log}-${owner}`);
    rmSync(numberFileOf(path));
  }
  if (!existsSync(log) && existsSync(`${log}-${number}`)) renameSync(`${log}-${number}`, log);
}

/**
 * Moves the log of the file itself aside. Returns a function that brings it back, or undefined if there is none. A copy
 * from earlier in the same run of the program has the number of the log, too, but may be too old for it.
 */
export function setOwnLogAside(path: string): (() => void) | undefined {
  const log = logOf(path);
  if (!existsSync(log)) return undefined;
  const aside = `${log}-${readNumber(path)}`;
  renameSync(log, aside);
  return () => renameSync(aside, log);
}

function readNumber(path: string): number | undefined {
  if (!existsSync(path)) return;
  const bytes = Buffer.alloc(4);
  const file = openSync(path, 'r');
  readSync(file, bytes, 0, 4, NUMBER_POSITION);
  closeSync(file);
  return bytes.readUInt32BE();
}
