/*
 * Checks which texts survive when a database, its write-ahead log and its shared-memory file are
 * copied, removed or put back in mixed combinations. One helper builds folders that stand for
 * different moments of two days, and each test changes one of them. Reading goes through
 * `openDatabase`, so its handling of leftover files is what is tested. The days found in the table
 * show which writes were kept.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openDatabase, shrinkDatabase } from './database';
import { beginLog, renumberDatabase } from './write-ahead-log';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'log-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const names = ['app.db', 'app.db-wal', 'app.db-shm'];
const copy = (from: string, to: string, files = names) => {
  // Files that the source lacks are skipped and not removed from the target. A restored database
  // can thus end up beside a log that belongs to another state, which is what several tests need.
  for (const name of files.filter((file) => existsSync(join(folder, from, file))))
    cpSync(join(folder, from, name), join(folder, to, name));
};

type Opened = ReturnType<typeof openDatabase>['sqlite'];

/** Writes texts of several pages. */
function write(sqlite: Opened, day: string) {
  sqlite.exec('CREATE TABLE IF NOT EXISTS texts (id INTEGER PRIMARY KEY, day TEXT, text TEXT)');
  sqlite.exec('CREATE INDEX IF NOT EXISTS texts_by_day ON texts (day, text)');
  const insert = sqlite.prepare('INSERT INTO texts (day, text) VALUES (?, ?)');
  // A text has 1000 characters for counts below 10 and 1500 above, so one call writes 10 × 1000 +
  // 50 × 1500 = 85,000 characters, over twenty pages of 4096 bytes without the index.
  for (let count = 0; count < 60; count += 1) insert.run(day, `${count} `.repeat(500));
}

function read(folderName: string): string[] {
  const { sqlite } = openDatabase(join(folder, folderName, 'app.db'));
  try {
    // The index repeats the texts, so pages mixed from two states can show up here as a mismatch
    // between index and table.
    expect(sqlite.pragma('integrity_check', { simple: true })).toBe('ok');
    const hasTexts = sqlite.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'texts'").get();
    return hasTexts
      ? (sqlite.prepare('SELECT DISTINCT day FROM texts ORDER BY id').pluck().all() as string[])
      : [];
  } finally {
    // Closing the last connection brings the log into the database, so a second read of the same
    // folder starts from what this one left.
    sqlite.close();
  }
}

/**
 * Creates copies of a data folder: `monday` after a normal end, `noon` while the program ran on Tuesday, and `killed`
 * as a killed program leaves it that evening.
 */
function work() {
  for (const folderName of ['data', 'monday', 'noon', 'killed']) mkdirSync(join(folder, folderName));
  const open = () => openDatabase(join(folder, 'data', 'app.db')).sqlite;
  const monday = open();
  write(monday, 'Monday');
  monday.close();
  copy('data', 'monday');
  const tuesday = open();
  write(tuesday, 'Tuesday');
  // The connection is still open, so Tuesday's texts are only in the log: noon's `app.db` alone
  // gives just Monday.
  copy('data', 'noon');
  beginLog(tuesday);
  write(tuesday, 'evening');
  copy('data', 'killed');
  // This close completes the file in `data`, which the checkpoint test uses as the source of
  // finished pages.
  tuesday.close();
}

const everything = ['Monday', 'Tuesday', 'evening'];
const remove = (...files: string[]) => {
  for (const file of files) rmSync(join(folder, 'killed', file));
};

test.each<[string, () => void, string[]]>([
  ['nothing', () => {}, everything],
  ["Monday's file", () => copy('monday', 'killed'), ['Monday']],
  ["noon's file alone", () => copy('noon', 'killed', ['app.db']), ['Monday']],
  ["noon's file and log", () => copy('noon', 'killed', ['app.db', 'app.db-wal']), ['Monday', 'Tuesday']],
  ["noon's files", () => copy('noon', 'killed'), ['Monday', 'Tuesday']],
  [
    "noon's file in an empty folder",
    () => {
      // Without this the log of the killed program would stay beside the restored file, as it does
      // in the cases above.
      remove(...names);
      copy('noon', 'killed', ['app.db']);
    },
    ['Monday'],
  ],
  ['no file at all', () => remove('app.db'), []],
])('after a crash the writer restores %s', (_, putBack, texts) => {
  work();
  putBack();
  expect(read('killed')).toEqual(texts);
  // The first start may change or delete files, so the second shows that its outcome lasts.
  expect(read('killed'), 'at the next start').toEqual(texts);
});

test('a log that was moved aside comes back with its own database', () => {
  work();
  // Only the database is renamed. Its log stays under the old name, next to Monday's file, and
  // must be neither applied to that file nor lost.
  renameSync(join(folder, 'killed/app.db'), join(folder, 'killed/kept.db'));
  copy('monday', 'killed');
  expect(read('killed')).toEqual(['Monday']);
  renameSync(join(folder, 'killed/kept.db'), join(folder, 'killed/app.db'));
  expect(read('killed')).toEqual(everything);
  expect(readdirSync(join(folder, 'killed'))).toEqual(['app.db']);
});

test('a crash during a checkpoint loses nothing', () => {
  work();
  // A checkpoint writes the file page by page, so it may be killed after any number of them.
  const file = join(folder, 'killed/app.db');
  const [old, pages] = [readFileSync(file), readFileSync(join(folder, 'data/app.db'))];
  for (const written of [1, 5, 20, 50]) {
    rmSync(join(folder, 'half'), { recursive: true, force: true });
    mkdirSync(join(folder, 'half'));
    copy('killed', 'half');
    const size = written * 4096;
    // For 5 pages, the first 20,480 bytes come from the finished file and the rest from the old
    // one. The log is still complete, so it can supply the pages that were not written.
    writeFileSync(join(folder, 'half/app.db'), Buffer.concat([pages.subarray(0, size), old.subarray(size)]));
    expect(read('half')).toEqual(everything);
  }
});

test('a program that reads the database for hours neither holds up a start and the saves nor costs a text', async () => {
  work();
  const path = join(folder, 'data/app.db');
  const backup = new Sqlite(path, { readonly: true });
  // `BEGIN` alone takes no snapshot; the first `SELECT` does. From then on the open transaction
  // keeps the log from being reset.
  backup.exec('BEGIN; SELECT count(*) FROM texts');
  const startedAt = Date.now();
  renumberDatabase(path);
  const { sqlite } = openDatabase(path);
  write(sqlite, 'Wednesday');
  beginLog(sqlite);
  expect(Date.now() - startedAt, 'SQLite waits five seconds for each reader').toBeLessThan(5000);
  // The copy is taken while both connections are open, because closing them would tidy up the log
  // that a crash leaves behind.
  copy('data', 'killed');
  sqlite.close();
  backup.close();
  expect(read('killed')).toEqual([...everything, 'Wednesday']);
});

test('a crash while the database is being shrunk leaves a log that no restored copy takes', () => {
  work();
  const path = join(folder, 'data/app.db');
  const { sqlite } = openDatabase(path);
  // The pages behind those of a deleted table are moved to the front.
  for (const table of ['deleted', 'moved'])
    sqlite.exec(`
      CREATE TABLE ${table} (text TEXT);
      WITH numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 5000)
      INSERT INTO ${table} SELECT zeroblob(4000) FROM numbers`);
  // Each blob of 4000 bytes takes about one page, so this frees some 5000 pages, or 20 MB, in
  // front of the other table.
  sqlite.exec('DROP TABLE deleted');
  sqlite.close();
  // The last program that closes the database deletes the log.
  const lastProgram = new Sqlite(path);
  // SQLite joins the log at the first read, not when the connection is created, so the query is
  // needed to keep the log in place.
  lastProgram.exec('SELECT count(*) FROM texts');
  shrinkDatabase(join(folder, 'data'));
  copy('data', 'killed');
  lastProgram.close();
  copy('monday', 'killed', ['app.db']);
  expect(read('killed')).toEqual(['Monday']);
});
