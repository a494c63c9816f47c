/*
 * Checks the seeded database as a whole: how many rows each table gains, whether references inside
 * the copied novel lead to existing rows, and whether the fixtures can be searched. Every test
 * gets a new database that holds the prompt library and then the fixtures. Row counts taken
 * between those two steps let the first test compare just what the fixtures added. A change to the
 * fixtures therefore usually needs a change to the expected numbers as well.
 */
import { resolve } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findNodes } from '#shared/documents/index';
import { createTestDatabase } from '../../../test/support/database';
import { buildStory } from '../app/story';
import { findPromptLibrary, loadPromptLibraryFiles } from '../prompts/library/files';
import { seedPromptLibrary } from '../prompts/library/seed';
import { getLanguageName } from '../story/languages';
import { EntitySearchIndexService } from '../story/search/entity-index';
import { EntitySearchService } from '../story/search/entity-search';
import { NovelSearchIndexService } from '../story/search/novel-index';
import { seedGlobalSearchFixtures } from './global-search';
import { seedTestDatabase } from './seed';

/**
 * Replaced before each test and closed after it, so no test sees rows from another.
 */
let handles: ReturnType<typeof createTestDatabase>;
let before: Record<string, number>;

/** The number of rows that the fixtures add, without the prompt library. */
const fixtures = {
  llm_providers: 5,
  llm_provider_model_availability: 3,
  languages: 2,
  labels: 5,
  series: 2,
  novels: 5,
  acts: 7,
  chapters: 12,
  scenes: 22,
  scenes_labels: 3,
  notes: 1,
  chat_conversations: 3,
  chat_branches: 3,
  chat_messages: 6,
  lore_fields: 6,
  lore_field_select_options: 5,
  lore_entries: 13,
  lore_entries_to_lore_fields: 4,
  novel_preferences: 1,
  novel_revisions: 5,
  prompts: 10,
  prompt_messages: 16,
  prompt_inputs: 1,
};
/**
 * The keys of the expected counts are also the table names, so a table missing from that list is
 * not checked. Names go into the SQL text because a table name cannot be a bound parameter.
 */
const countRows = () =>
  Object.fromEntries(
    Object.keys(fixtures).map((table) => [
      table,
      handles.sqlite.prepare(`select count(*) from ${table}`).pluck().get() as number,
    ]),
  );
/**
 * The assertion hides a missing title from the compiler; the tests then fail when they read the
 * id.
 */
const novelTitled = (title: string) =>
  buildStory(handles)
    .novels.list()
    .data.find((novel) => novel.title === title)!;

beforeEach(() => {
  handles = createTestDatabase();
  seedPromptLibrary(handles.db, loadPromptLibraryFiles(findPromptLibrary([resolve('resources')])));
  // Has to stand between the two seeding steps: earlier, the library's prompts would count as
  // fixtures, and later, every difference would be zero.
  before = countRows();
  seedTestDatabase(handles.db);
});
afterEach(() => {
  vi.restoreAllMocks();
  handles.sqlite.close();
});

test('a scripted run finds the fixtures, and they cannot be seeded twice', () => {
  // A function, because the rows are counted again after the second attempt.
  const seeded = () => Object.entries(countRows()).map(([table, rows]) => [table, rows - before[table]!]);
  expect(Object.fromEntries(seeded())).toEqual(fixtures);
  expect(getLanguageName('en-GB')).toBe('British English');
  // The second run must fail on a unique value, and the same counts afterwards show that it left
  // no rows behind.
  expect(() => seedTestDatabase(handles.db)).toThrow('UNIQUE');
  expect(Object.fromEntries(seeded())).toEqual(fixtures);
  // Listing parses every prompt with its parts.
  expect(buildStory(handles).prompts.list({ perPage: 500 }).total).toBe(before.prompts! + 10);
});

test('the copied novel refers to its own lore and to the writer’s prompt', () => {
  const { id } = novelTitled('My New Novel');
  const { scenes } = buildStory(handles);
  // Collects what every beat points to: its prompt and the values of its inputs, with lists
  // flattened into single references.
  const references = scenes
    .texts(scenes.getAllWithDetailsForNovel(id).map((scene) => scene.id))
    .flatMap(({ content }) => findNodes(content!, 'beat'))
    .flatMap(({ attrs }) => [attrs!.prompt, ...Object.values(attrs!.inputs as object).flat()]);
  // A reference is either an object with an id or the id itself; this reduces both to the id.
  const ids = references.map((reference) => reference?.id ?? reference);
  const known = handles.sqlite
    .prepare('select id from lore_entries union select id from prompts')
    .pluck()
    .all();
  // Ids that start with opt_ are left out because they are found in neither of the two tables
  // queried above.
  const named = ids.filter((id) => !String(id).startsWith('opt_'));
  // Without this check, the loop below would pass on an empty list and prove nothing.
  expect(named.length).toBeGreaterThan(4);
  for (const id of named) expect(known).toContain(id);
});

test('the fixtures can be searched', () => {
  const { id: novelId } = novelTitled('Novel with Multiple Acts');
  const manuscript = new NovelSearchIndexService(handles.db);
  expect(manuscript.searchNovel({ novelId, query: 'pre-seeded' }).totalMatches).toBe(2);

  const index = new EntitySearchIndexService(handles.db);
  // Without a novel the call reports failure, and the next call then inserts the fixtures.
  expect(seedGlobalSearchFixtures(handles.db, index, {})).toEqual({ success: false });
  const { data } = seedGlobalSearchFixtures(handles.db, index, { novelId });
  // The phrase occurs in both branches of the chat, so the scope covers all branches and not just
  // the active one. Ignoring case also admits the answers, which begin with "Lantern moss".
  const found = new EntitySearchService(handles.db).search({
    novelId,
    query: 'lantern moss',
    mode: 'exact_phrase',
    caseSensitive: false,
    sort: 'relevancy',
    entityTypes: ['lore', 'notes', 'chats'],
    chatBranchScope: 'all',
  });
  // Searching the serialized result finds an id at any depth, so the test does not depend on how
  // the results are grouped. The ids are those of the note, the lore entry, the conversation and
  // its two branches.
  const text = JSON.stringify(found);
  for (const id of Object.values(data!)) expect(text).toContain(id);
});
