/*
 * Fills empty tables with a bundled sample novel and then records a first revision of it. The
 * prompt library is seeded first, so that the prompt references in the sample's beats can be
 * pointed at the copies in the prompts table. The rows go in through one transaction, and the
 * novel ids it returns decide which novels get a revision. A failing library seed or insert
 * rejects the call, while a failing revision is only logged.
 */
import { count, inArray } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { NovelRevisionCreateInput } from '#shared/records/revisions';
import type { Database } from '../database';
import { logger } from '../logging';
import {
  actsTable,
  chaptersTable,
  labelsTable,
  languagesTable,
  loreEntriesRelations,
  loreEntriesTable,
  loreEntriesToLoreFields,
  loreFieldSelectOptionsTable,
  loreFieldsTable,
  loreGroupsTable,
  notesTable,
  novelPreferencesTable,
  novelRevisionsTable,
  novelsTable,
  novelsToLabels,
  promptsTable,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
  seriesTable,
} from '../schema';
import { collectBeatPromptRefs, rewriteBeatPromptRefs } from './beat-prompts';
import { DEFAULT_PROSE_PROMPT_ID, SAMPLE_SEED_DATA } from './sample-data';

const log = logger.child('SEED');

/** Functions of other services that the seed needs. The storage may not import them. */
interface SampleSeedServices {
  seedPromptLibrary(db: Database): void | Promise<void>;
  createNovelRevision(input: NovelRevisionCreateInput): unknown;
}

/** Adds the sample novel to the new database of a development build. Tables with rows are skipped. */
export async function seedSampleData(db: Database, services: SampleSeedServices): Promise<void> {
  await services.seedPromptLibrary(db);
  // The copies exist only once the library has been seeded, so this lookup cannot come earlier.
  // The rewrite returns a copy, which leaves the shared sample data with its library ids.
  const scenes = rewriteBeatPromptRefs(SAMPLE_SEED_DATA.scenes, findPromptCopies(db));
  const seededNovels = db.transaction(() => insertSample(db, scenes));

  if (db.select({ rows: count() }).from(novelRevisionsTable).get()?.rows) return;
  // The rows are already committed here, so a failure keeps the novel without a revision and also
  // ends the loop for the novels after it.
  try {
    for (const novelId of seededNovels) {
      await services.createNovelRevision({ novelId, source: 'import', label: 'Seeded' });
    }
  } catch (error) {
    log.warn('[seed] Failed to create initial novel revisions', error);
  }
}

/** The writer's copies of the library prompts that the sample's beats use, by library id. */
function findPromptCopies(db: Database): Map<string, string> {
  const promptIds = new Set([DEFAULT_PROSE_PROMPT_ID]);
  collectBeatPromptRefs(SAMPLE_SEED_DATA.scenes, promptIds);
  const copies = new Map<string, string>();
  const rows = db
    .select({ id: promptsTable.id, libraryPromptId: promptsTable.libraryPromptId })
    .from(promptsTable)
    .where(inArray(promptsTable.libraryPromptId, [...promptIds]))
    .all();
  for (const { id, libraryPromptId } of rows) if (libraryPromptId) copies.set(libraryPromptId, id);

  // An id without a copy is not in the map, so beats that use it keep the library's own id.
  const missingIds = [...promptIds].filter((id) => !copies.has(id));
  if (missingIds.length) log.warn('[seed] Missing seeded prompt library IDs in prompts table', missingIds);
  return copies;
}

/** Inserts the sample, and returns the ids of new novels. */
function insertSample(db: Database, scenes: typeof SAMPLE_SEED_DATA.scenes): string[] {
  const sample = SAMPLE_SEED_DATA;
  // Tables that others refer to come first, because a link to a row that does not exist fails and
  // rolls the whole sample back. The queries on `db` belong to the transaction, as they use the
  // same connection.
  fillEmpty(db, seriesTable, sample.series);
  const hasNewNovels = fillEmpty(db, novelsTable, sample.novels);
  fillEmpty(db, actsTable, sample.acts);
  fillEmpty(db, chaptersTable, sample.chapters);
  fillEmpty(db, scenesTable, scenes);
  // Preferences go in only together with novels of this run. In a database that already had
  // novels, an empty preferences table stays empty.
  if (hasNewNovels) fillEmpty(db, novelPreferencesTable, sample.novelPreferences);
  fillEmpty(db, labelsTable, sample.labels);
  fillEmpty(db, languagesTable, sample.languages);
  fillEmpty(db, notesTable, sample.notes);
  fillEmpty(db, loreGroupsTable, sample.loreGroups);
  fillEmpty(db, loreEntriesTable, sample.loreEntries);
  fillEmpty(db, loreFieldsTable, sample.loreFields);
  fillEmpty(db, loreFieldSelectOptionsTable, sample.loreFieldSelectOptions);
  fillEmpty(db, scenesLabelsTable, sample.scenesLabels);
  fillEmpty(db, novelsToLabels, sample.novelsToLabels);
  fillEmpty(db, scenesToLoreEntries, sample.scenesToLoreEntries);
  fillEmpty(db, loreEntriesRelations, sample.loreEntriesRelations);
  fillEmpty(db, loreEntriesToLoreFields, sample.loreEntriesToLoreFields);
  return hasNewNovels ? sample.novels.map(({ id }) => id) : [];
}

/** Inserts rows into an empty table; false when it already has some. */
function fillEmpty<Table extends SQLiteTable>(
  db: Database,
  table: Table,
  rows: Table['$inferInsert'][],
): boolean {
  if (db.select({ rows: count() }).from(table).get()?.rows) return false;
  // Drizzle throws on an empty list, so each list of the sample needs at least one row.
  db.insert(table).values(rows).run();
  return true;
}
