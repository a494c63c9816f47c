import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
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
  sqlite.exec(`CREATE TABLE notes (text text); INSERT INTO notes VALUES (printf('%.*c', 20000, 'x'))`);
  sqlite.close();
});
afterEach(() => rmSync(folder, { recursive: true }));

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
  damage();
  await expect(prepareDatabase(folder)).rejects.toThrow(/novels is damaged and stays as it is/);
});

it('a database that another program holds is given up after a single wait', async () => {
  const other = new Sqlite(file);
  other.exec('BEGIN EXCLUSIVE');
  writeClosedMarker(folder);
  const start = performance.now();
  await prepareDatabase(folder);
  expect(() => openDatabase(file)).toThrow('database is locked');
  // SQLite itself waits for 5 s.
  expect(performance.now() - start).toBeLessThan(9000);
  other.close();
});

const names = ['app.db', 'app.db-wal', 'app.db-shm'];
const copy = (from: string, to: string, files = names) => {
  for (const name of files.filter((each) => existsSync(join(folder, from, each))))
    cpSync(join(folder, from, name), join(folder, to, name));
};

function write(sqlite: Sqlite.Database, day: string) {
  sqlite.exec('CREATE TABLE IF NOT EXISTS texts (id INTEGER PRIMARY KEY, day TEXT, text TEXT)');
  sqlite.exec('CREATE INDEX IF NOT EXISTS texts_by_day ON texts (day, text)');
  const insert = sqlite.prepare('INSERT INTO texts (day, text) VALUES (?, ?)');
  for (let count = 0; count < 60; count += 1) insert.run(day, `${count} `.repeat(500));
}

async function read(name: string): Promise<unknown[]> {
  await prepareDatabase(join(folder, name));
  const { sqlite } = openDatabase(join(folder, name, 'app.db'));
  try {
    expect(sqlite.pragma('integrity_check', { simple: true })).toBe('ok');
    const hasTexts = sqlite.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'texts'").get();
    return hasTexts ? sqlite.prepare('SELECT DISTINCT day FROM texts ORDER BY id').pluck().all() : [];
  } finally {
    sqlite.close();
  }
}

const everything = ['Monday', 'Tuesday', 'evening'];
it.each<[string, string[], () => void]>([
  ['nothing', everything, () => {}],
  ["Monday's file", ['Monday'], () => copy('monday', 'killed')],
  ["noon's file alone", ['Monday'], () => copy('noon', 'killed', ['app.db'])],
  ["noon's files", ['Monday', 'Tuesday'], () => copy('noon', 'killed')],
  ['no file at all', [], () => rmSync(join(folder, 'killed/app.db'))],
])('after a crash the writer restores %s', async (_, texts, putBack) => {
  for (const name of ['data', 'monday', 'noon', 'killed']) mkdirSync(join(folder, name));
  const open = () => openDatabase(join(folder, 'data/app.db')).sqlite;
  const monday = open();
  write(monday, 'Monday');
  monday.close();
  shrinkDatabase(join(folder, 'data'));
  copy('data', 'monday');
  const tuesday = open();
  write(tuesday, 'Tuesday');
  copy('data', 'noon');
  tuesday.pragma('wal_checkpoint(TRUNCATE)');
  write(tuesday, 'evening');
  copy('data', 'killed');
  tuesday.close();

  putBack();
  expect(await read('killed')).toEqual(texts);
  expect(await read('killed'), 'at the next start').toEqual(texts);
});
