/*
 * Writes a novel straight into the tables, from parent to child, because each row names the id of
 * the one above it. Fixed ids and times let tests name the records and compare them between runs.
 */
import type { Database } from '../../src/main/storage/database';
import { actsTable, chaptersTable, novelsTable, scenesTable } from '../../src/main/storage/schema';
import type { EditorDocument } from '../../src/shared/documents/index';

export function paragraph(text: string): EditorDocument {
  return { type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] };
}

/** Inserts a novel `novel` with one act `act` and one chapter `chapter`. `scenes` contains the texts by scene id. */
export function insertSmallNovel(db: Database, scenes: Record<string, string> = {}): void {
  const at = '2026-01-01T00:00:00.000Z';
  const times = { createdAt: at, updatedAt: at };
  db.insert(novelsTable)
    .values({ id: 'novel', title: 'The Weir', tense: 'past', language: 'en', ...times })
    .run();
  db.insert(actsTable)
    .values({ id: 'act', title: 'One', novelId: 'novel', position: 1, ...times })
    .run();
  db.insert(chaptersTable)
    .values({ id: 'chapter', title: 'Water', actId: 'act', position: 1, ...times })
    .run();
  Object.entries(scenes).forEach(([id, text], index) => {
    // Positions start at 1 and follow the key order of `scenes`, so { a: …, b: … } gives 1 and 2.
    // Keys that are whole numbers would come first, in ascending order.
    const row = { id, chapterId: 'chapter', content: paragraph(text), position: index + 1, ...times };
    db.insert(scenesTable).values(row).run();
  });
}
