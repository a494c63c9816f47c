import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { noteClosed, prepareDatabase } from './database-file';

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

it('is looked through when the program has not left it so, and then only', async () => {
  damage();
  noteClosed(folder);
  await prepareDatabase(folder);
  // The program was killed since.
  await expect(prepareDatabase(folder)).rejects.toThrow(/novels is damaged and stays as it is/);
});

it('is looked through when a copy stands in its place', async () => {
  await prepareDatabase(folder);
  noteClosed(folder);
  damage();
  await expect(prepareDatabase(folder)).rejects.toThrow(/novels is damaged and stays as it is/);
});
