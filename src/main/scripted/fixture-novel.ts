import { isNotNull } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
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
  const novel = SAMPLE_SEED_DATA.novels.find(({ title }) => title === 'My New Novel');
  if (!novel) return;
  const insert = <Table extends SQLiteTable>(table: Table, rows: Table['$inferInsert'][]) => {
    if (rows.length) db.insert(table).values(rows).run();
  };
  const rowsWithin = <Row, Parent extends { id: string }>(
    rows: Row[],
    parents: Parent[],
    parentOf: (row: Row) => string | null | undefined,
  ) => rows.filter((row) => parents.some(({ id }) => id === parentOf(row)));

  insert(
    seriesTable,
    SAMPLE_SEED_DATA.series.filter(({ id }) => id === novel.seriesId),
  );
  insert(novelsTable, [novel]);
  insert(novelPreferencesTable, [
    {
      novelId: novel.id,
      rememberViewPosition: true,
      outlineSidebarOpen: true,
      autoSummarySettings: JSON.stringify(defaultAutoSummarySettings),
      spellcheckSettings: JSON.stringify({ ...defaultSpellcheckSettings(), grammarCheckEnabled: true }),
    },
  ]);

  const lore = rowsWithin(SAMPLE_SEED_DATA.loreEntries, [novel], (entry) => entry.novelId);
  const newIds = new Map(lore.map(({ id }) => [id, generateUniqueString()]));
  const acts = rowsWithin(SAMPLE_SEED_DATA.acts, [novel], (act) => act.novelId);
  const chapters = rowsWithin(SAMPLE_SEED_DATA.chapters, acts, (chapter) => chapter.actId);
  const scenes = rowsWithin(SAMPLE_SEED_DATA.scenes, chapters, (scene) => scene.chapterId);
  insert(actsTable, acts);
  insert(chaptersTable, chapters);
  insert(
    scenesTable,
    rewriteBeatPromptRefs(scenes, readPromptCopies(db)).map((scene) => ({
      ...scene,
      content: scene.content && remapFixtureLoreIds(scene.content, newIds),
    })),
  );
  insert(
    loreEntriesTable,
    lore.map((entry) => ({ ...entry, id: newIds.get(entry.id) })),
  );
}

/** The ids of the writer's prompts, by the library prompt that they were copied from. */
function readPromptCopies(db: Database): Map<string, string> {
  const copies = db.select().from(promptsTable).where(isNotNull(promptsTable.libraryPromptId)).all();
  return new Map(copies.map(({ id, libraryPromptId }) => [libraryPromptId!, id]));
}

/** Copies a document and replaces the ids of lore entries in the inputs of its beats. */
function remapFixtureLoreIds<Document extends DocumentNode>(
  document: Document,
  newIds: ReadonlyMap<string, string>,
): Document {
  const copy = structuredClone(document);
  const remap = (value: unknown): void => {
    if (typeof value !== 'object' || value === null) return;
    const reference = value as { id?: string };
    const newId = newIds.get(reference.id ?? '');
    if (newId) reference.id = newId;
  };
  for (const { attrs } of findNodes(copy, 'beat')) {
    for (const value of Object.values(attrs?.inputs ?? {})) [value].flat().forEach(remap);
  }
  return copy;
}
