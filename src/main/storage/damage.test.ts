import {
  closeSync,
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { paragraph } from '../../../test/support/small-novel';
import { EntitySearchIndexService } from '../story/search/entity-index';
import { NovelSearchIndexService } from '../story/search/novel-index';
import { isDamaged, rescue } from './damage';
import { initializeDatabase, openDatabase } from './database';

const seeds = { sampleData: vi.fn(), defaultLanguages: vi.fn(), promptLibrary: vi.fn() };
const open = (dataFolder: string) =>
  initializeDatabase({ dataFolder, migrationsFolder: resolve('resources/migrations'), seeds });

let folder: string;
let intactFile: string;
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'damage-'));
  intactFile = join(folder, 'app.db');
  const { sqlite } = await open(folder);
  sqlite.exec(`
    INSERT INTO novels (id, title, tense, language) VALUES ('n', 'N', 'past', 'en');
    INSERT INTO acts (id, title, novel_id) VALUES ('a', '', 'n');
    INSERT INTO chapters (id, title, act_id) VALUES ('c', '', 'a');
  `);
  const insert = sqlite.prepare(
    `INSERT INTO scenes (id, chapter_id, state, content) VALUES (?, 'c', 'active', ?)`,
  );
  for (let scene = 0; scene < 300; scene += 1)
    insert.run(`s${scene}`, JSON.stringify(paragraph(`Scene ${scene}. `.repeat(100))));
  sqlite.close();
});
afterAll(() => rmSync(folder, { recursive: true }));

test('an intact file is not damaged', async () => {
  expect(await isDamaged(intactFile)).toBe(false);
});

test.each([0.2, 0.5, 0.9])(
  'the scenes outside a damaged page at %d of the file are rescued',
  async (fraction) => {
    const [damaged, rescued] = [join(folder, `${fraction}.db`), join(folder, 'rescued.db')];
    copyFileSync(intactFile, damaged);
    const file = openSync(damaged, 'r+');
    const page = Math.floor((statSync(intactFile).size / 4096) * fraction);
    writeSync(file, Buffer.alloc(4096, 7), 0, 4096, page * 4096);
    closeSync(file);
    const before = readFileSync(damaged);

    expect(await isDamaged(damaged)).toBe(true);
    rescue(damaged, rescued);
    expect(readFileSync(damaged).equals(before), 'the damaged file stays as it is').toBe(true);
    expect(statSync(rescued).mode & 0o077, 'nobody else reads the copy').toBe(0);
    expect(await isDamaged(rescued)).toBe(false);
    const copy = new Sqlite(rescued);
    expect(copy.pragma('integrity_check', { simple: true })).toBe('ok');
    const scenes = copy.prepare('SELECT id, content FROM scenes').all() as { id: string; content: string }[];
    expect(scenes.length).toBeGreaterThan(290);
    for (const { id, content } of scenes) expect(content).toContain(`Scene ${id.slice(1)}.`);
    copy.close();
  },
);

test('the next start builds the search indexes of a rescued copy again, since they may lack texts', async () => {
  const dataFolder = join(folder, 'searched');
  mkdirSync(dataFolder);
  const { db, sqlite } = await open(dataFolder);
  await new NovelSearchIndexService(db).rebuildAllDocuments();
  await new EntitySearchIndexService(db).rebuildAllDocuments();
  sqlite.close();
  rescue(join(dataFolder, 'app.db'), join(folder, 'rescued.db'));
  const copy = openDatabase(join(folder, 'rescued.db'));
  expect(new NovelSearchIndexService(copy.db).isStartupRebuildRequired()).toBe(true);
  expect(new EntitySearchIndexService(copy.db).isBackgroundRebuildRequired()).toBe(true);
  copy.sqlite.close();
});
