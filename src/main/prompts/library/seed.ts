/*
 * Brings the stored library in line with the bundled files, and writes nothing when versions and
 * row counts already match. The versions read at the start are used twice: to decide whether to
 * seed, and to tell which prompts are new. Replacing the rows and adding the copies share one
 * transaction, so a failure in either undoes both.
 */
import { count } from 'drizzle-orm';
import type { Database } from '../../storage/database';
import { logger } from '../../storage/logging';
import {
  promptLibraryDependenciesTable,
  promptLibraryInputsTable,
  promptLibraryMessagesTable,
  promptLibraryTable,
} from '../../storage/schema';
import { addMissingCopies } from '../prompt-library';
import { withKey } from '../stored-prompts';
import type { PromptLibraryFiles } from './files';

const log = logger.child('PROMPT_LIBRARY');

const logInfo = (message: string, ...details: [unknown?]) =>
  log.info(`[seedPromptLibrary] ${message}`, ...details);

/** Updates the stored library to the bundled one, and gives the writer copies of new automatic prompts. */
export function seedPromptLibrary(db: Database, library: PromptLibraryFiles): void {
  // Has to be read before `replaceLibrary`, after which every bundled prompt is stored and none
  // would count as new.
  const stored = readVersions(db);
  if (isUpToDate(db, stored, library)) return;
  try {
    // The calls are synchronous, so statements made through `db` itself run inside the
    // transaction.
    const added = db.transaction(() => {
      replaceLibrary(db, library);
      // Only prompts that are new in the library are copied: of the others, the writer has deleted the missing copies.
      const newPrompts = library.promptLibraryPrompts.filter(({ libraryId }) => !stored.has(libraryId));
      const forEveryone = newPrompts.filter(({ autoAdd }) => autoAdd).map(({ id }) => id);
      return addMissingCopies(db, forEveryone);
    });
    logInfo('Seeded the library.', countRows(db));
    logInfo(`Added ${added.length} prompt(s) to the writer's own.`, added);
  } catch (error) {
    log.error('[seedPromptLibrary] Failed to seed library tables', error);
    throw error;
  }
}

function readVersions(db: Database): Map<string, number> {
  const { libraryId, version } = promptLibraryTable;
  const prompts = db.select({ libraryId, version }).from(promptLibraryTable).all();
  return new Map(prompts.map((prompt) => [prompt.libraryId, prompt.version]));
}

function isUpToDate(db: Database, stored: Map<string, number>, library: PromptLibraryFiles): boolean {
  if (stored.size === 0) {
    logInfo('Prompt library empty; seeding from bundled data.');
    return false;
  }
  // A prompt without a version counts as version 1.
  const bundled = new Map(
    library.promptLibraryPrompts.map(({ libraryId, version = 1 }) => [libraryId, version]),
  );
  const missing = [...bundled.keys()].filter((id) => !stored.has(id)).length;
  const extra = [...stored.keys()].filter((id) => !bundled.has(id)).length;
  // A prompt that is not stored is compared with its own version, so it counts as missing only.
  // With a:1 stored and a:2, b:1 bundled, `missing` is 1 and `otherVersion` is 1. A lower bundled
  // version counts as different too.
  const otherVersion = [...bundled].filter(([id, version]) => (stored.get(id) ?? version) !== version).length;
  if (missing || extra || otherVersion) {
    logInfo('Prompt library out of date; reseeding from bundled data.', { missing, extra, otherVersion });
    return false;
  }
  // Only numbers of rows are compared from here on. An edited text with the same version and row
  // counts is not noticed, so such a change needs a new version.
  const expected = {
    prompts: library.promptLibraryPrompts.length,
    messages: library.promptLibraryMessages.length,
    inputs: library.promptLibraryInputs.length,
    dependencies: library.promptLibraryDependencies.length,
  };
  const existing = countRows(db);
  // The names in `expected` must be the same as in `countRows`; an unknown one gives `undefined`
  // and never matches.
  const isWhole = Object.entries(expected).every(([part, rows]) => existing[part] === rows);
  if (isWhole) logInfo('Prompt library up-to-date; skipping seed.');
  else
    logInfo('Prompt library child tables out of sync; reseeding from bundled data.', { expected, existing });
  return isWhole;
}

function countRows(db: Database): Record<string, number> {
  const tables = {
    prompts: promptLibraryTable,
    messages: promptLibraryMessagesTable,
    inputs: promptLibraryInputsTable,
    dependencies: promptLibraryDependenciesTable,
  };
  // A count without grouping returns one row even for an empty table, which is why `!` holds.
  const rowsIn = (table: (typeof tables)[keyof typeof tables]) =>
    db.select({ rows: count() }).from(table).get()!.rows;
  return Object.fromEntries(Object.entries(tables).map(([part, table]) => [part, rowsIn(table)]));
}

/** Replaces the library's rows. A prompt's own row is updated in place, since the writer's copies refer to it. */
function replaceLibrary(db: Database, library: PromptLibraryFiles): void {
  const now = new Date().toISOString();
  // `id` is kept out of the update, so a row that is found by its `libraryId` keeps the id it has.
  for (const { id, ...prompt } of library.promptLibraryPrompts) {
    db.insert(promptLibraryTable)
      .values({ id, ...prompt })
      .onConflictDoUpdate({ target: promptLibraryTable.libraryId, set: { ...prompt, updatedAt: now } })
      .run();
  }
  // These rows are replaced as a whole, which also clears the parts of prompts that the files no
  // longer contain.
  db.delete(promptLibraryDependenciesTable).run();
  db.delete(promptLibraryInputsTable).run();
  db.delete(promptLibraryMessagesTable).run();
  const inputs = library.promptLibraryInputs.map((input) => ({
    ...withKey(input),
    settings: JSON.stringify(input.settings),
  }));
  // Drizzle rejects an empty list of values, so the library needs at least one message, input and
  // dependency.
  db.insert(promptLibraryMessagesTable).values(library.promptLibraryMessages).run();
  db.insert(promptLibraryInputsTable).values(inputs).run();
  db.insert(promptLibraryDependenciesTable).values(library.promptLibraryDependencies).run();
}
