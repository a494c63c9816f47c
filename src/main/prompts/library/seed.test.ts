/*
 * Checks how the bundled prompt library gets into a database and what survives when that library
 * changes. The files under `resources` are loaded once, while `beforeEach` gives each test a
 * database of its own. The tests call `seedPromptLibrary` with the loaded library or an altered
 * one, then compare the library's row, read with `PromptLibraryModel`, with the writer's copies
 * from `proseCopies`. The altered libraries are new objects, so `bundled` stays the same
 * throughout.
 */
import { resolve } from 'node:path';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../../test/support/database';
import { DeferredLogger } from '../../storage/logging';
import { promptLibraryMessagesTable, promptsTable } from '../../storage/schema';
import { UndoHistoryModel } from '../../story/undo/undo-log';
import { PromptLibraryModel } from '../prompt-library';
import { PromptsModel } from '../prompts';
import { findPromptLibrary, loadPromptLibraryFiles, type PromptLibraryFiles } from './files';
import { seedPromptLibrary } from './seed';

/**
 * The path is relative to the working directory, so the tests must run from the folder that holds
 * `resources`.
 */
const bundled = loadPromptLibraryFiles(findPromptLibrary([resolve('resources')]));
const prose = 'prompt_lib_general_prose_generation';

let db: ReturnType<typeof createTestDatabase>['db'];
let logged: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  ({ db } = createTestDatabase());
  // The logger of `seed.ts` exists since its import, before this runs; a spy on the prototype
  // still reaches it.
  logged = vi.spyOn(DeferredLogger.prototype, 'info').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/**
 * Queries anew on each call, so that a test can look before and after a seed.
 */
const proseCopies = () => db.select().from(promptsTable).where(eq(promptsTable.libraryPromptId, prose)).all();
/** The library with some fields of its prose prompt changed. */
const changed = (fields: object): PromptLibraryFiles => ({
  ...bundled,
  promptLibraryPrompts: bundled.promptLibraryPrompts.map((prompt) =>
    prompt.id === prose ? { ...prompt, ...fields } : prompt,
  ),
});

/**
 * Messages, inputs and dependencies name their prompt in `promptLibraryId`. They have to go with
 * it, or they would refer to a prompt that the library lacks.
 */
const withoutPartsOfProse = <Row extends { promptLibraryId: string }>(rows: Row[]) =>
  rows.filter(({ promptLibraryId }) => promptLibraryId !== prose);
/**
 * Serves in both directions: seeded first, it makes the prose prompt new later; seeded second, it
 * takes the prompt away.
 */
const withoutProse: PromptLibraryFiles = {
  promptLibraryPrompts: bundled.promptLibraryPrompts.filter(({ id }) => id !== prose),
  promptLibraryInputs: withoutPartsOfProse(bundled.promptLibraryInputs),
  promptLibraryMessages: withoutPartsOfProse(bundled.promptLibraryMessages),
  promptLibraryDependencies: withoutPartsOfProse(bundled.promptLibraryDependencies),
};

test('a new database gets the library, and the writer copies of the automatic prompts', () => {
  seedPromptLibrary(db, bundled);
  const [copy] = proseCopies();
  expect(copy).toMatchObject({ name: 'General Prose Generation', libraryPromptVersion: 1 });
  const { inputs, messages, models } = new PromptsModel(db, new UndoHistoryModel(db)).getOne(copy!.id)!;
  expect(messages?.map(({ role }) => role)).toEqual(['system', 'user']);
  expect(models).toEqual([]);
  // The beats of the sample novel use these inputs and options.
  expect(inputs).toMatchObject([
    {
      key: 'words',
      settings: { options: expect.arrayContaining([{ id: 'opt_words_1', label: '200 words' }]) },
    },
    { key: 'additionalContext', allowMultiple: true },
    {
      key: 'tone',
      settings: { options: expect.arrayContaining([{ id: 'opt_tone_quiet', label: 'quiet' }]) },
    },
    { key: 'wholeStory' },
  ]);
  // The new database had no prompts, so this total also shows that those without `autoAdd` were
  // not copied.
  const names = db.select().from(promptsTable).all();
  expect(names).toHaveLength(bundled.promptLibraryPrompts.filter(({ autoAdd }) => autoAdd).length);
});

test('a prompt that the writer has deleted does not come back with a new version of the library', () => {
  // The library must already be stored without the prose prompt, so that the next seed treats just
  // that prompt as new.
  seedPromptLibrary(db, withoutProse);
  expect(proseCopies()).toEqual([]);
  seedPromptLibrary(db, bundled);
  expect(proseCopies()).toMatchObject([{ libraryPromptVersion: 1 }]);

  new PromptsModel(db, new UndoHistoryModel(db)).remove(proseCopies()[0]!.id);
  seedPromptLibrary(db, bundled);
  expect(logged).toHaveBeenLastCalledWith('[seedPromptLibrary] Prompt library up-to-date; skipping seed.');
  // Version 2 differs from the stored 1, so the library is rewritten. The prompt was already
  // stored, though, and therefore gets no copy.
  seedPromptLibrary(db, changed({ version: 2, name: 'Prose' }));
  expect(proseCopies()).toEqual([]);
  expect(new PromptLibraryModel(db).getOne(prose)).toMatchObject({ name: 'Prose', version: 2 });
});

test('lost parts of the library are brought back', () => {
  seedPromptLibrary(db, bundled);
  // The versions still match after this, so only the row counts can reveal the loss.
  db.delete(promptLibraryMessagesTable).where(eq(promptLibraryMessagesTable.promptLibraryId, prose)).run();
  seedPromptLibrary(db, bundled);
  expect(new PromptLibraryModel(db).getOne(prose)?.messages).toHaveLength(2);
});

test('a prompt that was removed from the library stays for its copies, and nobody gets new ones', () => {
  seedPromptLibrary(db, bundled);
  new PromptsModel(db, new UndoHistoryModel(db)).remove(proseCopies()[0]!.id);
  // The prompt's own row stays, but its messages and inputs disappear because those tables are
  // emptied and refilled.
  seedPromptLibrary(db, withoutProse);
  expect(new PromptLibraryModel(db).getOne(prose)).toMatchObject({ messages: [], inputs: [] });
  expect(proseCopies()).toEqual([]);
});

test('a prompt of a category that no longer exists hides only itself', () => {
  seedPromptLibrary(db, bundled);
  db.$client.prepare("UPDATE prompt_library SET category = 'former' WHERE id = ?").run(prose);
  const { data } = new PromptLibraryModel(db).list();
  expect(data).toHaveLength(bundled.promptLibraryPrompts.length - 1);
});

test('a library that cannot be stored leaves the old one as it was', () => {
  seedPromptLibrary(db, bundled);
  const failures = vi.spyOn(DeferredLogger.prototype, 'error').mockImplementation(() => {});
  const [message] = bundled.promptLibraryMessages;
  // The second, identical message fails only after the prompts were updated and the old messages
  // deleted, so the transaction has both to undo.
  const broken = { ...changed({ name: 'Broken', version: 2 }), promptLibraryMessages: [message!, message!] };
  expect(() => seedPromptLibrary(db, broken)).toThrow('UNIQUE');
  expect(failures).toHaveBeenCalledWith(
    '[seedPromptLibrary] Failed to seed library tables',
    expect.anything(),
  );
  const stored = new PromptLibraryModel(db).getOne(prose);
  expect(stored).toMatchObject({ name: 'General Prose Generation', version: 1 });
  expect(stored?.messages).toHaveLength(2);
});
