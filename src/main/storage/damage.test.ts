/*
 * Checks the detection and the rescue of damaged databases on real files. One intact database with
 * 300 scenes is built once; each damage case copies it, breaks the copy and rescues that into a
 * second file. The intact file is never changed, so the cases do not depend on their order. A last
 * test looks at the search indexes of a rescued copy.
 */
import {
  closeSync,
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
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

/**
 * Seeds that do nothing: the scenes in the file are then just those inserted below.
 */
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
  // Each text has about 1,000 characters, so a page of 4096 bytes holds only a few scenes and one
  // lost page costs few of them. The number in the text later shows whether a row was rescued with
  // its own content.
  for (let scene = 0; scene < 300; scene += 1)
    insert.run(`s${scene}`, JSON.stringify(paragraph(`Scene ${scene}. `.repeat(100))));
  // Closing the last connection moves the write-ahead log into the main file, which is the one
  // that the tests copy.
  sqlite.close();
});
afterAll(() => rmSync(folder, { recursive: true }));

test('an intact file is not damaged', async () => {
  expect(await isDamaged(intactFile)).toBe(false);
});

/** Cuts a file off within a page, like a copy that was broken off. */
const cutOff = (path: string, page: number) => truncateSync(path, page * 4096 + 1000);

/** Writes over a page, as a bad sector would. */
function damagePage(path: string, page: number) {
  // 'r+' writes in place. With 'w' the file would be emptied first.
  const file = openSync(path, 'r+');
  writeSync(file, Buffer.alloc(4096, 7), 0, 4096, page * 4096);
  closeSync(file);
}

// `part` says where the damage begins: in a file of 100 pages, 0.2 hits page 20, counted from 0.
// More than `least` scenes must survive, so 290 allows a loss of nine at most.
test.each([
  { damage: 'a damaged page at 20 %', part: 0.2, change: damagePage, least: 290 },
  { damage: 'a damaged page at 50 %', part: 0.5, change: damagePage, least: 290 },
  { damage: 'a damaged page at 90 %', part: 0.9, change: damagePage, least: 290 },
  { damage: 'an end that is cut off at 75 %', part: 0.75, change: cutOff, least: 90 },
  { damage: 'an end that is cut off at 99 %', part: 0.99, change: cutOff, least: 290 },
])('all other scenes of a file with $damage are rescued', async ({ part, change, least }) => {
  // The cases share both names. Copying replaces the damaged file of the case before, and the
  // rescue puts its result in place of the former one.
  const [damaged, rescued] = [join(folder, 'damaged.db'), join(folder, 'rescued.db')];
  copyFileSync(intactFile, damaged);
  change(damaged, Math.floor((statSync(intactFile).size / 4096) * part));
  const before = readFileSync(damaged);

  expect(await isDamaged(damaged)).toBe(true);
  rescue(damaged, rescued);
  expect(readFileSync(damaged).equals(before), 'the damaged file stays as it is').toBe(true);
  expect(statSync(rescued).mode & 0o077, 'nobody else reads the copy').toBe(0);
  expect(await isDamaged(rescued)).toBe(false);
  const copy = new Sqlite(rescued);
  expect(copy.pragma('integrity_check', { simple: true })).toBe('ok');
  const scenes = copy.prepare('SELECT id, content FROM scenes').all() as { id: string; content: string }[];
  expect(scenes.length).toBeGreaterThan(least);
  // The id 's12' must hold 'Scene 12.'; the full stop keeps 'Scene 1' from matching there.
  for (const { id, content } of scenes) expect(content).toContain(`Scene ${id.slice(1)}.`);
  copy.close();
});

test('the next start builds the search indexes of a rescued copy again, since they may lack texts', async () => {
  const dataFolder = join(folder, 'searched');
  mkdirSync(dataFolder);
  const { db, sqlite } = await open(dataFolder);
  // Both indexes are complete before the rescue. Otherwise a rebuild would be due anyway, and the
  // expectations below would prove nothing.
  await new NovelSearchIndexService(db).rebuildAllDocuments();
  await new EntitySearchIndexService(db).rebuildAllDocuments();
  sqlite.close();
  rescue(join(dataFolder, 'app.db'), join(folder, 'rescued.db'));
  const copy = openDatabase(join(folder, 'rescued.db'));
  expect(new NovelSearchIndexService(copy.db).isStartupRebuildRequired()).toBe(true);
  expect(new EntitySearchIndexService(copy.db).isBackgroundRebuildRequired()).toBe(true);
  copy.sqlite.close();
});
