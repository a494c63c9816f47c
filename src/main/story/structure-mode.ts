import { and, countDistinct, eq, inArray, ne, notExists, sql } from 'drizzle-orm';
import type { Connection } from '../storage/database';
import { actsTable, chaptersTable, novelsTable, scenesTable } from '../storage/schema';
import { actLevel, chapterLevel, sceneLevel, visibleIds, visibleUnder, writeOrder } from './positions';
import { chapterIdsOfNovel, sceneIdsOfNovel } from './structure';

/*
 * A novel in a mode without acts or chapters still has one of them in the database, which contains all visible
 * scenes. A change of mode deletes the others. Those that still contain something deleted are archived, so that its
 * deletion can be undone.
 */

export function countStructure(connection: Connection, novelId: string) {
  const visible = (table: typeof chaptersTable | typeof scenesTable) =>
    countDistinct(sql`iif(${table.state} = 'active', ${table.id}, null)`);
  return connection
    .select({
      acts: countDistinct(actsTable.id),
      chapters: visible(chaptersTable),
      scenes: visible(scenesTable),
    })
    .from(actsTable)
    .leftJoin(chaptersTable, eq(chaptersTable.actId, actsTable.id))
    .leftJoin(scenesTable, eq(scenesTable.chapterId, chaptersTable.id))
    .where(visibleUnder(actLevel, novelId))
    .get()!;
}

/** Merges acts and chapters that the structure mode of the novel does not show. */
export function keepToStructureMode(connection: Connection, novelId: string): void {
  const novel = connection.select().from(novelsTable).where(eq(novelsTable.id, novelId)).get();
  const { acts, chapters } = countStructure(connection, novelId);
  if (novel?.structureMode === 'chapters_scenes' && acts > 1) flattenToChaptersOnly(connection, novelId);
  if (novel?.structureMode === 'scenes_only' && chapters > 1) flattenToScenesOnly(connection, novelId);
}

export function flattenToChaptersOnly(connection: Connection, novelId: string): void {
  const updatedAt = new Date().toISOString();
  const actId = ensureDefaultAct(connection, novelId);
  chapterIdsOfNovel(connection, novelId).forEach((id, index) => {
    const values = { actId, position: index + 1, updatedAt };
    connection.update(chaptersTable).set(values).where(eq(chaptersTable.id, id)).run();
  });
  connection.update(actsTable).set({ position: 1, updatedAt }).where(eq(actsTable.id, actId)).run();
  retireOtherActs(connection, novelId, actId);
}

export function flattenToScenesOnly(connection: Connection, novelId: string): void {
  const updatedAt = new Date().toISOString();
  const actId = ensureDefaultAct(connection, novelId);
  const sceneIds = sceneIdsOfNovel(connection, novelId);
  const [first] = chapterIdsOfNovel(connection, novelId);
  const chapterId = first ?? ensureDefaultChapter(connection, actId);
  connection
    .update(chaptersTable)
    .set({ title: '', actId, position: 1, updatedAt })
    .where(eq(chaptersTable.id, chapterId))
    .run();
  writeOrder(connection, sceneLevel, sceneIds, { chapterId, updatedAt });
  retireOtherChapters(connection, novelId, chapterId);
  connection
    .update(actsTable)
    .set({ title: '', position: 1, updatedAt })
    .where(eq(actsTable.id, actId))
    .run();
  retireOtherActs(connection, novelId, actId);
}

function ensureDefaultAct(connection: Connection, novelId: string): string {
  return visibleIds(connection, actLevel, novelId)[0] ?? insertFirstAct(connection, novelId).id;
}

function ensureDefaultChapter(connection: Connection, actId: string): string {
  return visibleIds(connection, chapterLevel, actId)[0] ?? insertFirstChapter(connection, actId).id;
}

const firstAct = { title: 'Untitled Act', numerate: true, position: 1 };
const firstChapter = { ...firstAct, title: 'Untitled Chapter' };

export function insertFirstAct(connection: Connection, novelId: string) {
  return connection
    .insert(actsTable)
    .values({ novelId, ...firstAct })
    .returning()
    .get();
}

export function insertFirstChapter(connection: Connection, actId: string) {
  return connection
    .insert(chaptersTable)
    .values({ actId, ...firstChapter })
    .returning()
    .get();
}

function retireOtherActs(connection: Connection, novelId: string, keptId: string): void {
  const others = and(visibleUnder(actLevel, novelId), ne(actsTable.id, keptId));
  const chapters = connection.select().from(chaptersTable).where(eq(chaptersTable.actId, actsTable.id));
  connection
    .delete(actsTable)
    .where(and(others, notExists(chapters)))
    .run();
  connection.update(actsTable).set({ state: 'archived' }).where(others).run();
}

function retireOtherChapters(connection: Connection, novelId: string, keptId: string): void {
  const acts = connection.select({ id: actsTable.id }).from(actsTable).where(eq(actsTable.novelId, novelId));
  const others = and(
    inArray(chaptersTable.actId, acts),
    eq(chaptersTable.state, 'active'),
    ne(chaptersTable.id, keptId),
  );
  const scenes = connection.select().from(scenesTable).where(eq(scenesTable.chapterId, chaptersTable.id));
  connection
    .delete(chaptersTable)
    .where(and(others, notExists(scenes)))
    .run();
  connection.update(chaptersTable).set({ state: 'archived' }).where(others).run();
}
