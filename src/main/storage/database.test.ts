/*
 * Tests the start of the database on real files, each test in a temporary folder of its own.
 * `start` opens or creates `app.db` there, runs the migrations and hands over mocked seeds, whose
 * calls `calls` counts. Many tests therefore start twice: the first start or plain SQL puts the
 * file into some state, and the next start must keep, repair or refuse it. The last tests look at
 * cached statements, failing commits and a file that was deleted while open.
 */
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import Sqlite from 'better-sqlite3';
import { sql } from 'drizzle-orm';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { closeDatabase, initializeDatabase, openDatabase, shrinkDatabase } from './database';
import type { Seeds } from './seeding';

const migrationsFolder = resolve('resources/migrations');
const seeds = { sampleData: vi.fn(), defaultLanguages: vi.fn(), promptLibrary: vi.fn() } satisfies Seeds;

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'database-'));
  file = join(folder, 'app.db');
  // Resetting also drops behaviour such as the rejections that one test gives the seeds. The
  // clearing in `start` removes just the recorded calls.
  vi.resetAllMocks();
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/**
 * The counts follow the order of `seeds`: [1, 1, 0] means that sample data and languages were
 * seeded, but not the prompt library.
 */
const calls = () => Object.values(seeds).map((seed) => seed.mock.calls.length);
async function start(migrations = migrationsFolder) {
  // Cleared before each start, so `calls` tells about the latest one alone.
  vi.clearAllMocks();
  const { sqlite } = await initializeDatabase({ dataFolder: folder, migrationsFolder: migrations, seeds });
  return sqlite;
}

it('keeps its rows from one start to the next', async () => {
  const first = await start();
  expect(first.pragma('journal_mode', { simple: true })).toBe('wal');
  // The act 'none' does not exist, so the insert fails only if foreign keys are enforced on this
  // connection.
  expect(() => first.exec(`INSERT INTO chapters (id, title, act_id) VALUES ('c', 'C', 'none')`)).toThrow(
    /FOREIGN KEY/,
  );
  first.exec(`INSERT INTO series (id, title) VALUES ('s', 'Saga')`);
  first.close();
  const second = await start();
  expect(second.prepare('SELECT title FROM series').all()).toEqual([{ title: 'Saga' }]);
  second.close();
});

it('lets only the owner read the files that a killed program has left', async () => {
  // This connection stays open during the second start. Closing it would remove the `-wal` and
  // `-shm` files, which a killed program leaves behind.
  const killed = await start();
  const files = [file, `${file}-wal`, `${file}-shm`];
  for (const path of files) chmodSync(path, 0o644);
  const next = await start();
  expect(files.map((path) => (statSync(path).mode & 0o777).toString(8))).toEqual(['600', '600', '600']);
  next.close();
  killed.close();
});

// The first text has 11 bytes, less than the 100 bytes of an SQLite header. The second has 12,000
// and fills more than one page.
it.each(['no database', 'no database '.repeat(1000)])(
  'leaves a file that is no database untouched',
  async (text) => {
    writeFileSync(file, text);
    await expect(start()).rejects.toThrow(/not a database/);
    expect(readFileSync(file, 'utf8')).toBe(text);
    // No log or other side file may be left next to it either.
    expect(readdirSync(folder)).toEqual(['app.db']);
    expect(calls()).toEqual([0, 0, 0]);
  },
);

it('rolls a broken migration back completely and repeats it at the next start', async () => {
  const migrations = join(folder, 'migrations');
  cpSync(migrationsFolder, migrations, { recursive: true });
  const written = readFileSync(join(migrations, '0001.sql'), 'utf8');
  // The added statement comes last and fails because the migration has already created `novels`.
  // All that ran before it must then be undone.
  writeFileSync(join(migrations, '0001.sql'), `${written}\n\nCREATE TABLE novels (id text);`);
  await expect(start(migrations)).rejects.toThrow(/already exists/);
  // Opened directly, since `start` would run the migrations and hide what the failed one has left.
  const left = new Sqlite(file);
  expect(left.prepare('SELECT name FROM sqlite_master').all()).toEqual([]);
  left.close();

  // The file exists by now, yet this start still seeds like a first run, as the counts show.
  const repaired = await start();
  expect(calls()).toEqual([1, 1, 0]);
  repaired.close();
});

it('applies only the migrations that are new, and leaves a newer database to a newer program', async () => {
  (await start()).close();
  const migrations = join(folder, 'migrations');
  cpSync(migrationsFolder, migrations, { recursive: true });
  // The name sorts after the existing migrations. Its `CREATE TABLE` also works as a probe: if the
  // third start applied it again, that start would fail.
  writeFileSync(join(migrations, '9999.sql'), '-- One more\nCREATE TABLE more (id text);\n');
  (await start(migrations)).close();
  const sqlite = await start(migrations);
  expect(sqlite.prepare('SELECT count(*) AS rows FROM more').get()).toEqual({ rows: 0 });
  sqlite.close();

  // The original folder lacks `9999.sql`, so the database is now ahead of the migrations on offer.
  // The start is refused before any seed is called.
  await expect(start()).rejects.toThrow(/newer version of the program/);
  expect(calls()).toEqual([0, 0, 0]);
});

it('derives the spelling settings of older novels from their language, unless the writer has changed them', async () => {
  const migrations = join(folder, 'migrations');
  // With just the first migration in the folder, the database stays at an older state until the
  // usual folder is used below.
  cpSync(join(migrationsFolder, '0001.sql'), join(migrations, '0001.sql'));
  const older = await start(migrations);
  // Language, spelling locales and quote style of each novel. The pair 'en-US' and 'typographic'
  // counts as unchanged and gives way to the language: 'uk-UA' becomes ['uk-UA'] with 'angular'.
  // The second novel differs from that pair and keeps its settings. 'fr' ends up with no locale,
  // and 'Elvish' keeps what it had.
  const novels = [
    ['uk-UA', ['en-US'], 'typographic'],
    ['uk-UA', ['en-GB'], 'straight'],
    ['en-GB', ['en-US'], 'typographic'],
    ['fr', ['en-US'], 'typographic'],
    ['Elvish', ['en-US'], 'typographic'],
  ] as const;
  // The index serves as the id, so sorting by `novel_id` returns the novels in the order of the
  // list. That holds for up to ten of them, since text sorts '10' before '2'.
  for (const [index, [language, locales, quoteStyle]] of novels.entries()) {
    older
      .prepare(`INSERT INTO novels (id, title, tense, language) VALUES (?, 'N', 'past', ?)`)
      .run(`${index}`, language);
    older
      .prepare('INSERT INTO novel_preferences (novel_id, spellcheck_settings) VALUES (?, ?)')
      .run(`${index}`, JSON.stringify({ locales, quoteStyle }));
  }
  older.close();
  const sqlite = await start();
  const settings = sqlite
    .prepare('SELECT spellcheck_settings FROM novel_preferences ORDER BY novel_id')
    .pluck();
  // `Object.values` drops the keys, so this also expects the locales to be stored before the quote
  // style.
  expect(settings.all().map((json) => Object.values(JSON.parse(json as string)))).toEqual([
    [['uk-UA'], 'angular'],
    [['en-GB'], 'straight'],
    [['en-GB'], 'typographic'],
    [[], 'angular'],
    [['en-US'], 'typographic'],
  ]);
  sqlite.close();
});

// The counts of the first and the second start. A scripted run has the same counts both times and
// leaves no `app.db`, so its second start finds nothing from the first.
it.each([
  { name: 'a first run', env: {}, first: [1, 1, 0], later: [0, 0, 1] },
  { name: 'a first run of a release', env: { NODE_ENV: 'production' }, first: [0, 1, 1], later: [0, 0, 1] },
  { name: 'a scripted run', env: { E2E: '1' }, first: [0, 0, 1], later: [0, 0, 1] },
])('seeds $name by its kind', async ({ env, first, later }) => {
  // The variables are set before the start and taken back in `afterEach`, so they do not reach the
  // next test.
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  (await start()).close();
  expect(calls()).toEqual(first);
  (await start()).close();
  expect(calls()).toEqual(later);
  expect(existsSync(file)).toBe(!('E2E' in env));
});

it('starts although every seed fails, and then seeds the prompt library by itself', async () => {
  for (const seed of Object.values(seeds)) seed.mockRejectedValue(new Error('No seed'));
  const sqlite = (await initializeDatabase({ dataFolder: folder, migrationsFolder, seeds })).sqlite;
  // A usual first run leaves the prompt library out, with [1, 1, 0]. Here it is called as well,
  // after the others have failed, and its own failure does not stop the start either.
  expect(calls()).toEqual([1, 1, 1]);
  sqlite.close();
});

it('repairs older rows and gives scenes their first revision', async () => {
  const old = await start();
  // Nearly every row stands for one case: a blank title, a date without 'T', overrides that are no
  // JSON, an answer of a single line break, a deleted scene. The novel 'flat' is there for the
  // chapter that may stay without a title.
  old.exec(`
    INSERT INTO novels (id, title, tense, language, structure_mode) VALUES
      ('n', 'N', 'past', 'en', 'acts_chapters_scenes'), ('flat', 'N', 'past', 'en', 'scenes_only');
    INSERT INTO acts (id, title, novel_id) VALUES ('a', '', 'n'), ('fa', '', 'flat');
    INSERT INTO chapters (id, title, act_id) VALUES ('blank', '  ', 'a'), ('named', ' x ', 'a'), ('only', '', 'fa');
    INSERT INTO scenes (id, chapter_id, state, content, created_at, updated_at) VALUES
      ('s', 'named', 'active', '{"type":"doc","content":[{"type":"beat","content":[{"type":"text","text":"do"}]},{"type":"paragraph","content":[{"type":"text","text":"Rain."}]}]}', '2024-05-01 10:00:00', '2024-05-02T11:00:00.000Z'),
      ('empty', 'named', 'active', NULL, '2024-05-01 10:00:00', '2024-05-01 10:00:00'),
      ('gone', 'named', 'deleted', NULL, '2024-05-01 10:00:00', '2024-05-01 10:00:00');
    INSERT INTO llm_providers (id, provider_key, name) VALUES ('p', 'ollama', 'P');
    INSERT INTO llm_provider_model_overrides (id, provider_id, model_id, overrides) VALUES
      ('o1', 'p', '1', 'undefined'), ('o2', 'p', '2', '  '), ('o3', 'p', '3', '{"a'), ('o4', 'p', '4', '{"family":"x"}');
    INSERT INTO chat_conversations (id, title) VALUES ('c', 'C');
    INSERT INTO chat_branches (id, conversation_id) VALUES ('b', 'c');
    INSERT INTO chat_messages (id, conversation_id, branch_id, role, content) VALUES
      ('question', 'c', 'b', 'user', 'Who?'), ('empty answer', 'c', 'b', 'assistant', char(10));
    ALTER TABLE lore_entries DROP COLUMN "aiVisibility";
    -- As an older program left it.
    PRAGMA application_id = 0;
  `);
  old.close();

  const sqlite = await start();
  const column = (statement: string) => sqlite.prepare(statement).pluck().all();
  // In the order of the ids 'blank', 'named' and 'only'. Spaces alone count as no title, while ' x
  // ' is not trimmed. 'only' belongs to a novel in the mode 'scenes_only' and stays empty.
  expect(column('SELECT title FROM chapters ORDER BY id')).toEqual(['Untitled Chapter', ' x ', '']);
  expect(column('SELECT id FROM chat_messages')).toEqual(['question']);
  // The date with a space is rewritten in ISO form; the one that has this form already keeps its
  // milliseconds.
  expect(sqlite.prepare(`SELECT created_at, updated_at FROM scenes WHERE id = 's'`).raw().get()).toEqual([
    '2024-05-01T10:00:00Z',
    '2024-05-02T11:00:00.000Z',
  ]);
  // 'undefined' and blanks become an empty object. The broken '{"a' is left as it was, and so is
  // the valid one.
  expect(column('SELECT overrides FROM llm_provider_model_overrides ORDER BY model_id')).toEqual([
    '{}',
    '{}',
    '{"a',
    '{"family":"x"}',
  ]);
  // The insert names no visibility, so it works as a test of the restored column and of its
  // default.
  sqlite.exec(`INSERT INTO lore_entries (id) VALUES ('e')`);
  expect(column('SELECT "aiVisibility" FROM lore_entries')).toEqual(['visible']);
  // The deleted scene gets no revision. The text 'do' of the beat is left out of `content_text`,
  // and the date is the repaired one of the scene.
  expect(
    sqlite
      .prepare('SELECT scene_id, novel_id, source, content_text, created_at FROM scene_revisions ORDER BY 1')
      .raw()
      .all(),
  ).toEqual([
    ['empty', 'n', 'import', '', '2024-05-01T10:00:00Z'],
    ['s', 'n', 'import', 'Rain.', '2024-05-01T10:00:00Z'],
  ]);
  // The exact hash is pinned, so a change in how the content of an empty scene is hashed shows up
  // here.
  expect(column(`SELECT content_hash FROM scene_revisions WHERE scene_id = 'empty'`)).toEqual([
    '74234e98afe7498fb5daf1f36ac2d78acc339464f950703b8c019892f982b90b',
  ]);
  // The same state as that of a title repaired above, but written after the repair. The next start
  // must leave it alone and add no further revisions.
  sqlite.exec(`UPDATE chapters SET title = '' WHERE id = 'named'`);
  sqlite.close();

  const again = await start();
  expect(again.prepare('SELECT count(*) FROM scene_revisions').pluck().get()).toBe(2);
  expect(
    again.prepare(`SELECT title FROM chapters WHERE id = 'named'`).pluck().get(),
    'what the writer empties stays empty',
  ).toBe('');
  again.close();
});

it.each(['chapters', 'acts', 'novels'])(
  'finds the scenes of a rescued copy that has lost its %s',
  async (lost) => {
    const old = await start();
    // Foreign keys are off for the deletion, so the rows below the lost ones stay behind as
    // orphans. The search documents name the novels of 's1' and 's2'. 'empty' has no document and
    // can be placed only through 's2', with which it shares the chapter 'c2'.
    old.exec(`
    INSERT INTO novels (id, title, tense, language) VALUES ('n1', 'N', 'past', 'en'), ('n2', 'N', 'past', 'en');
    INSERT INTO acts (id, title, novel_id) VALUES ('a1', '', 'n1'), ('a2', '', 'n2');
    INSERT INTO chapters (id, title, act_id) VALUES ('c1', '', 'a1'), ('c2', '', 'a2');
    INSERT INTO scenes (id, chapter_id) VALUES ('s1', 'c1'), ('empty', 'c2'), ('s2', 'c2');
    INSERT INTO novel_search_documents (novel_id, scene_id, scope, text, content_hash) VALUES
      ('n1', 's1', 'manuscript', 'Rain.', ''), ('n2', 's2', 'manuscript', 'Fog.', '');
    PRAGMA foreign_keys = OFF;
    DELETE FROM ${lost};
  `);
    old.close();
    const sqlite = await start();
    const novelsOfScenes = sqlite.prepare(`
    SELECT scenes.id, novels.id FROM scenes
    JOIN chapters ON chapters.id = chapter_id JOIN acts ON acts.id = act_id JOIN novels ON novels.id = novel_id
    ORDER BY scenes.id`);
    expect(novelsOfScenes.raw().all()).toEqual([
      ['empty', 'n2'],
      ['s1', 'n1'],
      ['s2', 'n2'],
    ]);
    // The check lists rows whose parent is missing. An empty list means that the other tables were
    // filled up again too.
    expect(sqlite.pragma('foreign_key_check')).toEqual([]);
    sqlite.close();
  },
);

it.each(['as it is today', 'as it was before `auto_vacuum`'])(
  'shrinks the file after a deletion: a file %s',
  async (kind) => {
    if (kind.includes('before')) {
      // `VACUUM` writes the new file with `auto_vacuum` off. SQLite does not switch that on later
      // without rewriting the whole file, hence the 0 expected below; 2 stands for incremental.
      const old = new Sqlite(file);
      old.exec('VACUUM');
      old.pragma('journal_mode = WAL');
      old.close();
    }
    const sqlite = await start();
    expect(sqlite.pragma('auto_vacuum', { simple: true })).toBe(kind.includes('before') ? 0 : 2);
    // The long title takes up 5,000,000 bytes. Deleting its row only marks the pages as free, so
    // the file keeps its size until it is shrunk.
    sqlite.exec(`
      INSERT INTO series (id, title) VALUES ('kept', 'Saga');
      INSERT INTO series (id, title) VALUES ('long', printf('%.*c', 5000000, 'x'));
      DELETE FROM series WHERE id = 'long';
    `);
    // The log goes into the main file at closing. Before that, the size of `app.db` alone would
    // say little.
    sqlite.close();
    expect(statSync(file).size).toBeGreaterThan(5_000_000);
    shrinkDatabase(folder);
    expect(statSync(file).size).toBeLessThan(1_500_000);
    const later = await start();
    expect(later.prepare('SELECT id FROM series').pluck().all()).toEqual(['kept']);
    // Shrinking also brings the older kind of file to incremental mode, so both kinds end alike.
    expect(later.pragma('auto_vacuum', { simple: true })).toBe(2);
    later.close();
  },
);

it('returns a cached statement’s rows in the requested form, even after its table has changed', () => {
  const { db } = openDatabase(':memory:');
  db.run(sql`create table boats (name text)`);
  db.run(sql`insert into boats values ('Alda')`);
  // The same text is run through `values`, `all` and `get`. A cached statement that stayed in
  // array form would give the second call an array in place of an object. The new column must then
  // appear in both forms.
  const boats = sql`select * from boats`;
  expect(db.values(boats)).toEqual([['Alda']]);
  expect(db.all(boats)).toEqual([{ name: 'Alda' }]);
  db.run(sql`alter table boats add column oars integer default 2`);
  expect([db.get(boats), db.values(boats)]).toEqual([{ name: 'Alda', oars: 2 }, [['Alda', 2]]]);
});

it('resets the row format of a cached statement', () => {
  const { db, sqlite } = openDatabase(':memory:');
  // The same text is prepared each time. In `better-sqlite3`, `pluck` and `raw` stay set on a
  // statement, so a plain request after each of them shows whether the setting was taken back.
  const ask = () => db.$client.prepare('SELECT 1 AS one');
  expect(ask().pluck().get()).toBe(1);
  expect(ask().get()).toEqual({ one: 1 });
  expect(ask().raw().get()).toEqual([1]);
  expect(ask().get()).toEqual({ one: 1 });
  sqlite.close();
});

it('throws when the commit of a returned row fails', () => {
  const { db, sqlite } = openDatabase(file);
  // A deferred key is checked at the commit, not at the insert. The insert can thus return its row
  // first and fail afterwards, and that late error must reach the caller.
  sqlite.exec(
    'create table parent (id integer primary key); create table child (of references parent deferrable initially deferred)',
  );
  // `parent` is empty, so the value 1 refers to no row.
  const write = () => db.get(sql`insert into child values (1) returning *`);
  expect(write).toThrow('FOREIGN KEY constraint failed');
  expect(sqlite.prepare('select * from child').all()).toEqual([]);
  sqlite.close();
});

it('writes the file again when it was deleted while open', async () => {
  const sqlite = await start();
  // The open connection can still write although its file has lost its name. The table `late` is
  // created after the deletion, so it could not come from an earlier copy.
  rmSync(folder, { recursive: true });
  sqlite.exec("create table late (word text); insert into late values ('kept')");
  // `closeDatabase` takes the place of the plain `close` here, since it has to put the folder and
  // the file back. The next start then reads the row from the same path.
  closeDatabase(sqlite);
  const again = await start();
  expect(again.prepare('select word from late').pluck().get()).toBe('kept');
  again.close();
});
