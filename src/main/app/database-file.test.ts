/*
 * Tests `prepareDatabase` and `openDatabase` on real SQLite files in a temporary folder. Crashes
 * are imitated by copying the files while a connection still has them open, so the copy has what a
 * killed program would leave beside the database. The tests then damage, swap or mix these files,
 * and `read` reports which days of text survive.
 */
import {
  cpSync,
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
import { afterEach, beforeEach, expect, it } from 'vitest';
import { openDatabase, shrinkDatabase } from '../storage/database';
import { prepareDatabase, writeClosedMarker } from './database-file';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'database-file-'));
  file = join(folder, 'app.db');
  mkdirSync(join(folder, 'owner'));
  const sqlite = new Sqlite(file);
  // The text of 20,000 characters spreads over several pages of 4096 bytes, so the range that
  // `damage` overwrites is in use.
  sqlite.exec(`CREATE TABLE notes (text text); INSERT INTO notes VALUES (printf('%.*c', 20000, 'x'))`);
  sqlite.close();
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Spoils the bytes 4096 to 8191, which are the second page. The header in the first page stays
 * intact, so the file still looks like a database.
 */
function damage() {
  const bytes = readFileSync(file);
  writeFileSync(file, bytes.fill(7, 4096, 8192));
}

it('the database is checked for damage only if the program has not closed it properly', async () => {
  damage();
  writeClosedMarker(folder);
  await prepareDatabase(folder);
  // The first call has removed the marker. So this one sees a program that was killed.
  await expect(prepareDatabase(folder)).rejects.toThrow(/novels is damaged and stays as it is/);
});

it('the database is checked for damage when the file was replaced', async () => {
  await prepareDatabase(folder);
  writeClosedMarker(folder);
  // Comes after the marker was written, so the marker no longer speaks for the file as it is now.
  damage();
  await expect(prepareDatabase(folder)).rejects.toThrow(/novels is damaged and stays as it is/);
});

it('a database that another program holds is given up after a single wait', async () => {
  const other = new Sqlite(file);
  other.exec('BEGIN EXCLUSIVE');
  writeClosedMarker(folder);
  // Two waits of 5 s would take 10 s, so the limit of 9000 ms below leaves room for only one.
  const start = performance.now();
  await prepareDatabase(folder);
  expect(() => openDatabase(file)).toThrow('database is locked');
  // SQLite itself waits for 5 s.
  expect(performance.now() - start).toBeLessThan(9000);
  other.close();
});

/** Copies the database with all that lies beside it, or only the file itself. */
const copy = (from: string, to: string, belongs = (name: string) => name.startsWith('app.db')) => {
  // Files of the same name are overwritten, but others in `to` stay. So a log in the target can
  // end up beside a file that it does not belong to.
  for (const name of readdirSync(join(folder, from)).filter(belongs))
    cpSync(join(folder, from, name), join(folder, to, name));
};
const isFile = (name: string) => name === 'app.db';

function write(sqlite: Sqlite.Database, day: string) {
  sqlite.exec('CREATE TABLE IF NOT EXISTS texts (id INTEGER PRIMARY KEY, day TEXT, text TEXT)');
  sqlite.exec('CREATE INDEX IF NOT EXISTS texts_by_day ON texts (day, text)');
  const insert = sqlite.prepare('INSERT INTO texts (day, text) VALUES (?, ?)');
  // Each row is a transaction of its own. The texts have 1000 bytes up to count 9 and 1500 from 10
  // on, so one call writes 85,000 bytes, and the index holds them a second time.
  for (let count = 0; count < 60; count += 1) insert.run(day, `${count} `.repeat(500));
}

async function read(name: string): Promise<unknown[]> {
  await prepareDatabase(join(folder, name));
  const { sqlite } = openDatabase(join(folder, name, 'app.db'));
  try {
    // The index repeats the texts of the table, so a file mixed from two states can fail here even
    // if its rows are readable.
    expect(sqlite.pragma('integrity_check', { simple: true })).toBe('ok');
    const hasTexts = sqlite.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'texts'").get();
    return hasTexts ? sqlite.prepare('SELECT DISTINCT day FROM texts ORDER BY id').pluck().all() : [];
  } finally {
    sqlite.close();
  }
}

/**
 * Creates copies of a data folder: `monday` after a normal end, `tuesday` after a crash, and `killed` as a second crash
 * leaves it that evening.
 */
function work() {
  for (const name of ['data', 'monday', 'tuesday', 'killed']) mkdirSync(join(folder, name));
  const open = () => openDatabase(join(folder, 'data/app.db')).sqlite;
  const monday = open();
  monday.pragma('application_id = 1');
  write(monday, 'Monday');
  monday.close();
  shrinkDatabase(join(folder, 'data'));
  copy('data', 'monday');
  const tuesday = open();
  write(tuesday, 'Tuesday');
  // Copied while the connection is open, before closing can move the log into the file. That is
  // why Tuesday's file alone later yields only Monday.
  copy('data', 'tuesday');
  tuesday.close();
  const evening = open();
  write(evening, 'evening');
  copy('data', 'killed');
  evening.close();
}

const everything = ['Monday', 'Tuesday', 'evening'];
it.each<[string, unknown[], () => void]>([
  ['nothing', everything, () => {}],
  ["Monday's file", ['Monday'], () => copy('monday', 'killed', isFile)],
  ["Monday's file and what lies beside it", ['Monday'], () => copy('monday', 'killed')],
  ["Tuesday's file alone", ['Monday'], () => copy('tuesday', 'killed', isFile)],
  ["Tuesday's file and what lies beside it", ['Monday', 'Tuesday'], () => copy('tuesday', 'killed')],
  ['no file at all', [], () => rmSync(join(folder, 'killed/app.db'))],
])('after a crash the writer restores %s', async (_, texts, putBack) => {
  work();
  putBack();
  expect(await read('killed')).toEqual(texts);
  expect(await read('killed'), 'at the next start').toEqual(texts);
});

it('the file of a crash that was put aside for a backup comes back with its last texts', async () => {
  work();
  // The log keeps its place and name, without the file it belongs to. It must survive the time
  // with Monday's file, because the evening's texts are still in it.
  renameSync(join(folder, 'killed/app.db'), join(folder, 'killed/kept.db'));
  copy('monday', 'killed', isFile);
  expect(await read('killed')).toEqual(['Monday']);
  // A program that ends as usual removes the number of the log.
  shrinkDatabase(join(folder, 'killed'));
  renameSync(join(folder, 'killed/kept.db'), join(folder, 'killed/app.db'));
  expect(await read('killed')).toEqual(everything);
});

it('a copy from the day of a crash can be put back, although the log of that day no longer fits it', async () => {
  for (const name of ['data', 'killed']) mkdirSync(join(folder, name));
  const firstRun = openDatabase(join(folder, 'data/app.db')).sqlite;
  firstRun.pragma('application_id = 1');
  firstRun.close();
  const { sqlite } = openDatabase(join(folder, 'data/app.db'));
  write(sqlite, 'morning');
  // Moves the morning's pages into the file, so the file alone holds the morning. SQLite then
  // writes its log from the start again, and the afternoon's ten calls with 600 rows overwrite it.
  sqlite.pragma('wal_checkpoint');
  const morning = readFileSync(join(folder, 'data/app.db'));
  for (let hour = 0; hour < 10; hour += 1) write(sqlite, 'afternoon');
  copy('data', 'killed');
  sqlite.close();
  writeFileSync(join(folder, 'killed/app.db'), morning);
  expect(await read('killed')).toEqual(['morning']);
  expect(await read('killed'), 'at the next start').toEqual(['morning']);
});

it('a crash during a checkpoint loses nothing', async () => {
  work();
  // A checkpoint writes the file page by page, so it may be killed after any number of them.
  const [old, pages] = [
    readFileSync(join(folder, 'killed/app.db')),
    readFileSync(join(folder, 'data/app.db')),
  ];
  for (const written of [1, 5, 20, 50]) {
    const half = `half ${written}`;
    mkdirSync(join(folder, half));
    copy('killed', half);
    // With 5 pages written, the first 20,480 bytes come from the finished file and the rest from
    // the old one. The copied log has to supply what is missing.
    const size = written * 4096;
    writeFileSync(join(folder, half, 'app.db'), Buffer.concat([pages.subarray(0, size), old.subarray(size)]));
    expect(await read(half)).toEqual(everything);
  }
});

it('a database opens after a crash in the middle of a change of the file itself', async () => {
  mkdirSync(join(folder, 'killed'));
  const sqlite = new Sqlite(file);
  // With a small cache, SQLite writes pages before the end of the transaction.
  sqlite.pragma('cache_size = 2');
  write(sqlite, 'Monday');
  sqlite.exec("BEGIN; UPDATE texts SET day = 'Tuesday'");
  // Some changed pages are in the file already. The copy includes the journal beside it, with
  // which SQLite takes the open transaction back.
  copy('.', 'killed');
  sqlite.close();
  expect(await read('killed')).toEqual(['Monday']);
});
