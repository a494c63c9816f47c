import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, it } from 'vitest';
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

it('the wait for another program that holds the database happens only once', async () => {
  const other = new Sqlite(file);
  try {
    for (const isClosed of [true, false]) {
      if (isClosed) writeClosedMarker(folder);
      other.exec('BEGIN EXCLUSIVE');
      const start = performance.now();
      await expect(prepareDatabase(folder)).rejects.toThrow('database is locked');
      // SQLite itself waits for 5 s.
      expect(performance.now() - start).toBeLessThan(9000);
      other.exec('ROLLBACK');
    }
  } finally {
    other.close();
  }
});
