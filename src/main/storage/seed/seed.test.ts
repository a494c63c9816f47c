/*
 * Runs the seeds against a fresh test database and compares row counts, prompt references and
 * warnings. The revisions come from the real model, while each test decides what the prompt
 * library seed inserts. The database handles and the warning spy are shared variables that are
 * replaced before each test, so no rows or calls carry over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findNodes } from '#shared/documents/index';
import { createTestDatabase } from '../../../../test/support/database';
import { NovelRevisionsModel } from '../../story/novel-revisions';
import type { DatabaseHandles } from '../database';
import { DeferredLogger } from '../logging';
import { databaseSchema, languagesTable, promptLibraryTable, promptsTable, scenesTable } from '../schema';
import { DEFAULT_PROSE_PROMPT_ID, rewriteBeatPromptRefs, seedDefaultLanguages, seedSampleData } from '.';

let db: DatabaseHandles['db'];
let sqlite: DatabaseHandles['sqlite'];
let warnings: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  ({ db, sqlite } = createTestDatabase());
  // The spy sits on the prototype because the seed's logger is created when its module loads,
  // before a test could replace it.
  warnings = vi.spyOn(DeferredLogger.prototype, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/**
 * By default the library seed inserts nothing, so the sample finds no prompt copies unless a test
 * or an earlier run has added them.
 */
const seed = (seedPromptLibrary = () => {}) => {
  const revisions = new NovelRevisionsModel(db);
  return seedSampleData(db, {
    seedPromptLibrary,
    createNovelRevision: (input) => revisions.create(input),
  });
};

const beatPrompts = () =>
  db
    .select()
    .from(scenesTable)
    .all()
    .flatMap(({ content }) => findNodes(content!, 'beat').map(({ attrs }) => attrs?.prompt));

/** The number of rows of the sample novel in each table. */
const wholeStory = {
  series: 1,
  novels: 1,
  acts: 3,
  chapters: 6,
  scenes: 15,
  novel_preferences: 1,
  labels: 11,
  languages: 14,
  notes: 2,
  lore_groups: 2,
  lore_entries: 6,
  lore_fields: 5,
  lore_field_select_options: 4,
  scenes_labels: 2,
  novels_to_labels: 11,
  scenes_to_lore_entries: 1,
  lore_entries_relations: 4,
  lore_entries_to_lore_fields: 7,
  novel_revisions: 1,
};
/**
 * A table name cannot be a bound parameter, so it is put into the text. `pluck` makes `get` return
 * the bare number instead of a row object.
 */
const rowsIn = (table: string) => sqlite.prepare(`select count(*) from ${table}`).pluck().get();
const rowCounts = () => Object.fromEntries(Object.keys(wholeStory).map((table) => [table, rowsIn(table)]));

test('a new database gets the sample novel once', async () => {
  await seed(() => {
    const library = { id: DEFAULT_PROSE_PROMPT_ID, libraryId: 'prose', name: 'General Prose' };
    db.insert(promptLibraryTable).values(library).run();
    db.insert(promptsTable).values({ id: 'my-copy', name: library.name, libraryPromptId: library.id }).run();
  });
  expect(rowCounts()).toEqual(wholeStory);
  // The sample has four beats, and each refers to the default prose prompt, so one copy is enough
  // to replace them all.
  expect(beatPrompts()).toEqual(Array(4).fill('my-copy'));
  expect(new NovelRevisionsModel(db).list().data).toMatchObject([{ label: 'Seeded', source: 'import' }]);
  expect(warnings).not.toHaveBeenCalled();

  // Now each table has rows: nothing is inserted, the list of new novels is empty and no second
  // revision appears. The default languages also leave the sample's 14 alone.
  await seed();
  seedDefaultLanguages(db);
  expect(rowCounts()).toEqual(wholeStory);
});

test('without a copy of the prose prompt the beats refer to the library’s', async () => {
  await seed();
  expect(beatPrompts()).toEqual(Array(4).fill(DEFAULT_PROSE_PROMPT_ID));
  expect(warnings).toHaveBeenCalledWith(expect.stringContaining('Missing seeded prompt'), [
    DEFAULT_PROSE_PROMPT_ID,
  ]);
});

test('a sample that cannot be inserted completely is rolled back', async () => {
  // The sample's links name scenes that this database does not have.
  await seed();
  // The links are deleted before the labels they point to, since the reverse order could break the
  // references.
  db.delete(databaseSchema.scenesLabelsTable).run();
  db.delete(databaseSchema.novelsToLabels).run();
  db.delete(databaseSchema.labelsTable).run();
  // One own label makes the seed skip the labels table, while the emptied link tables are filled
  // again. Their rows then name labels that are gone, and the insert fails.
  db.insert(databaseSchema.labelsTable).values({ id: 'own', label: 'My own' }).run();
  db.delete(databaseSchema.notesTable).run();
  await expect(seed()).rejects.toThrow();
  // Notes are inserted before the links fail, so a count of 0 shows that the transaction took them
  // back.
  expect(rowCounts()).toMatchObject({ notes: 0, scenes_labels: 0, labels: 1 });
});

test('default languages are added only when there are none', () => {
  db.insert(languagesTable).values({ id: 'x', name: 'Elvish' }).run();
  seedDefaultLanguages(db);
  expect(rowsIn('languages')).toBe(1);

  db.delete(languagesTable).run();
  seedDefaultLanguages(db);
  const languages = db.select().from(languagesTable).all();
  expect([languages[0], languages.at(-1)]).toEqual([
    { id: 'en-US', name: 'English (United States)', position: 0 },
    { id: 'uk-UA', name: 'Ukrainian', position: 13 },
  ]);
});

test('only the prompts of beats are replaced, at any depth, and in a copy', () => {
  const beat = { type: 'beat', attrs: { prompt: 'old' } };
  // The text node carries the same prompt id as the beat, so only the node type can tell them
  // apart. The outer object is no document node, which shows that the search goes through plain
  // objects and arrays.
  const tree = { rows: [{ content: [beat, { type: 'text', attrs: { prompt: 'old' } }] }] };
  const moved = { ...beat, attrs: { prompt: 'new' } };
  expect(rewriteBeatPromptRefs(tree, new Map([['old', 'new']]))).toEqual({
    rows: [{ content: [moved, { type: 'text', attrs: { prompt: 'old' } }] }],
  });
  expect(beat.attrs.prompt).toBe('old');
});
