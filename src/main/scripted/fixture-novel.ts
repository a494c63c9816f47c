/*
 * Copies the sample seed data into the database as a novel with its series, acts, chapters,
 * scenes, lore entries and preferences. Lore entries get new ids, and one map of old to new ids
 * serves both the entries and the beats that mention them, so the two stay in step. References to
 * prompts are rewritten from the prompts already stored, which means that those must be inserted
 * before this runs.
 */
import { isNotNull } from 'drizzle-orm';
import { type DocumentNode, findNodes } from '#shared/documents/index';
import { defaultAutoSummarySettings } from '#shared/records/preferences';
import { defaultSpellcheckSettings } from '#shared/records/textcheck';
import type { Database } from '../storage/database';
import {
  actsTable,
  chaptersTable,
  generateUniqueString,
  loreEntriesTable,
  novelPreferencesTable,
  novelsTable,
  promptsTable,
  scenesTable,
  seriesTable,
} from '../storage/schema';
import { rewriteBeatPromptRefs, SAMPLE_SEED_DATA } from '../storage/seed';

/** Inserts the sample novel of development builds, with new ids for its lore entries. */
export function insertFixtureNovel(db: Database): void {
  const { series, novels, acts, chapters, scenes, loreEntries } = SAMPLE_SEED_DATA;
  // Ids of the other sample rows are kept as they are; this map covers just the lore entries.
  const newIds = new Map(loreEntries.map(({ id }) => [id, generateUniqueString()]));
  const preferences = {
    rememberViewPosition: true,
    outlineSidebarOpen: true,
    autoSummarySettings: JSON.stringify(defaultAutoSummarySettings),
    spellcheckSettings: JSON.stringify({ ...defaultSpellcheckSettings(), grammarCheckEnabled: true }),
  };
  // Scenes without content keep their empty value, since there is no document to remap.
  const scenesWithNewIds = rewriteBeatPromptRefs(scenes, readPromptCopies(db)).map((scene) => ({
    ...scene,
    content: scene.content && remapFixtureLoreIds(scene.content, newIds),
  }));
  const entriesWithNewIds = loreEntries.map((entry) => ({ ...entry, id: newIds.get(entry.id) }));

  // Rows that others refer to go in first: the series before its novels, then acts, chapters and
  // scenes.
  db.insert(seriesTable).values(series).run();
  db.insert(novelsTable).values(novels).run();
  db.insert(novelPreferencesTable)
    .values(novels.map(({ id: novelId }) => ({ novelId, ...preferences })))
    .run();
  db.insert(actsTable).values(acts).run();
  db.insert(chaptersTable).values(chapters).run();
  db.insert(scenesTable).values(scenesWithNewIds).run();
  db.insert(loreEntriesTable).values(entriesWithNewIds).run();
}

/** The ids of the writer's prompts, by the library prompt that they were copied from. */
function readPromptCopies(db: Database): Map<string, string> {
  // Prompts without a libraryPromptId were not copied from the library and are left out.
  const copies = db.select().from(promptsTable).where(isNotNull(promptsTable.libraryPromptId)).all();
  // If two prompts share a library prompt, the later row wins, because a Map keeps the last value
  // for a key.
  return new Map(copies.map(({ id, libraryPromptId }) => [libraryPromptId!, id]));
}

/** Copies a document and replaces the ids of lore entries in the inputs of its beats. */
function remapFixtureLoreIds<Document extends DocumentNode>(
  document: Document,
  newIds: ReadonlyMap<string, string>,
): Document {
  // The sample data is a constant shared by the whole process, so the ids are changed in a copy.
  const copy = structuredClone(document);
  const remap = (value: unknown): void => {
    // Inputs may also hold plain values such as strings, which carry no id to replace.
    if (typeof value !== 'object' || value === null) return;
    const reference = value as { id?: string };
    const newId = newIds.get(reference.id ?? '');
    // An id that is not in the map, for example that of something other than a lore entry, stays
    // unchanged.
    if (newId) reference.id = newId;
  };
  for (const { attrs } of findNodes(copy, 'beat')) {
    // An input may hold one value or a list. Wrapping and flattening treats both alike: a single
    // reference becomes a list of one, and a list of two stays a list of two.
    for (const value of Object.values(attrs?.inputs ?? {})) [value].flat().forEach(remap);
  }
  return copy;
}
