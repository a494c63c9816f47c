import { count, inArray } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { NovelRevisionCreateInput } from '#shared/records/revisions';
import type { Database, Transaction } from '../database';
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
export interface SampleSeedServices {
  seedPromptLibrary(db: Database): void | Promise<void>;
  createNovelRevision(input: NovelRevisionCreateInput): unknown;
}

/** Adds the sample novel to the new database of a development build. Tables with rows are skipped. */
export async function seedSampleData(db: Database, services: SampleSeedServices): Promise<void> {
  await services.seedPromptLibrary(db);
  const scenes = rewriteBeatPromptRefs(SAMPLE_SEED_DATA.scenes, findPromptCopies(db));
  const seededNovels = db.transaction((tx) => insertSample(tx, scenes));

  if (db.select({ rows: count() }).from(novelRevisionsTable).get()?.rows) return;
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

  const missingIds = [...promptIds].filter((id) => !copies.has(id));
  if (missingIds.length) log.warn('[seed] Missing seeded prompt library IDs in prompts table', missingIds);
  return copies;
}

/** Inserts the sample, and returns the ids of new novels. */
function insertSample(tx: Transaction, scenes: typeof SAMPLE_SEED_DATA.scenes): string[] {
  const sample = SAMPLE_SEED_DATA;
  fillEmpty(tx, seriesTable, sample.series);
  const hasNewNovels = fillEmpty(tx, novelsTable, sample.novels);
  fillEmpty(tx, actsTable, sample.acts);
  fillEmpty(tx, chaptersTable, sample.chapters);
  fillEmpty(tx, scenesTable, scenes);
  if (hasNewNovels) fillEmpty(tx, novelPreferencesTable, sample.novelPreferences);
  fillEmpty(tx, labelsTable, sample.labels);
  fillEmpty(tx, languagesTable, sample.languages);
  fillEmpty(tx, notesTable, sample.notes);
  fillEmpty(tx, loreGroupsTable, sample.loreGroups);
  fillEmpty(tx, loreEntriesTable, sample.loreEntries);
  fillEmpty(tx, loreFieldsTable, sample.loreFields);
  fillEmpty(tx, loreFieldSelectOptionsTable, sample.loreFieldSelectOptions);
  fillEmpty(tx, scenesLabelsTable, sample.scenesLabels);
  fillEmpty(tx, novelsToLabels, sample.novelsToLabels);
  fillEmpty(tx, scenesToLoreEntries, sample.scenesToLoreEntries);
  fillEmpty(tx, loreEntriesRelations, sample.loreEntriesRelations);
  fillEmpty(tx, loreEntriesToLoreFields, sample.loreEntriesToLoreFields);
  return hasNewNovels ? sample.novels.map(({ id }) => id) : [];
}

/** Inserts rows into an empty table; false when it already has some. */
function fillEmpty<Table extends SQLiteTable>(
  tx: Transaction,
  table: Table,
  rows: Table['$inferInsert'][],
): boolean {
  if (tx.select({ rows: count() }).from(table).get()?.rows) return false;
  tx.insert(table).values(rows).run();
  return true;
}
