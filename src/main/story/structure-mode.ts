/*
 * Counts the visible parts of a novel and flattens it to a single act, or to a single act with a
 * single chapter. Both ways first find or create the part to keep, then move the contents into it,
 * and archive the other parts last, when their listed contents have already moved out.
 */
import { and, countDistinct, eq, inArray, ne, sql } from 'drizzle-orm';
import type { Database } from '../storage/database';
import { actsTable, chaptersTable, scenesTable } from '../storage/schema';
import { actLevel, chapterLevel, sceneLevel, visibleIds, visibleUnder, writeOrder } from './positions';
import { chapterIdsOfNovel, sceneIdsOfNovel } from './structure';

/*
 * A novel in a mode without acts or chapters still has one of them in the database, which contains all visible
 * scenes. A change of mode archives the others, since its undo shows them again.
 */

export function countStructure(db: Database, novelId: string) {
  // The joins repeat an act for each chapter and a chapter for each scene, so ids are counted
  // once. One act with two chapters, of 3 scenes and none, gives 4 rows but the counts 1, 2 and 3.
  // Hidden parts become null, which a count ignores.
  const visible = (table: typeof chaptersTable | typeof scenesTable) =>
    countDistinct(sql`iif(${table.state} = 'active', ${table.id}, null)`);
  return db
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

export function flattenToChaptersOnly(db: Database, novelId: string): void {
  const updatedAt = new Date().toISOString();
  const actId = ensureDefaultAct(db, novelId);
  // Positions run on across the former acts: with two chapters in the first act and one in the
  // second, they become 1, 2 and 3.
  chapterIdsOfNovel(db, novelId).forEach((id, index) => {
    const values = { actId, position: index + 1, updatedAt };
    db.update(chaptersTable).set(values).where(eq(chaptersTable.id, id)).run();
  });
  db.update(actsTable).set({ position: 1, updatedAt }).where(eq(actsTable.id, actId)).run();
  retireOtherActs(db, novelId, actId);
}

export function flattenToScenesOnly(db: Database, novelId: string): void {
  const updatedAt = new Date().toISOString();
  const actId = ensureDefaultAct(db, novelId);
  // Read before anything moves, because the order of the scenes depends on the chapters they are
  // in now.
  const sceneIds = sceneIdsOfNovel(db, novelId);
  const [first] = chapterIdsOfNovel(db, novelId);
  // A new chapter is needed just when the novel has none; otherwise its first one is kept and
  // loses its title.
  const chapterId = first ?? ensureDefaultChapter(db, actId);
  db.update(chaptersTable)
    .set({ title: '', actId, position: 1, updatedAt })
    .where(eq(chaptersTable.id, chapterId))
    .run();
  writeOrder(db, sceneLevel, sceneIds, { chapterId, updatedAt });
  retireOtherChapters(db, novelId, chapterId);
  db.update(actsTable).set({ title: '', position: 1, updatedAt }).where(eq(actsTable.id, actId)).run();
  retireOtherActs(db, novelId, actId);
}

function ensureDefaultAct(db: Database, novelId: string): string {
  return visibleIds(db, actLevel, novelId)[0] ?? insertFirstAct(db, novelId).id;
}

function ensureDefaultChapter(db: Database, actId: string): string {
  return visibleIds(db, chapterLevel, actId)[0] ?? insertFirstChapter(db, actId).id;
}

/**
 * Position 1 suits a parent without visible parts. The insert functions below do not check for
 * others.
 */
const firstAct = { title: 'Untitled Act', numerate: true, position: 1 };
const firstChapter = { ...firstAct, title: 'Untitled Chapter' };

export function insertFirstAct(db: Database, novelId: string) {
  return db
    .insert(actsTable)
    .values({ novelId, ...firstAct })
    .returning()
    .get();
}

export function insertFirstChapter(db: Database, actId: string) {
  return db
    .insert(chaptersTable)
    .values({ actId, ...firstChapter })
    .returning()
    .get();
}

/**
 * Archives visible acts only, so deleted ones keep their state.
 */
function retireOtherActs(db: Database, novelId: string, keptId: string): void {
  const others = and(visibleUnder(actLevel, novelId), ne(actsTable.id, keptId));
  db.update(actsTable).set({ state: 'archived' }).where(others).run();
}

function retireOtherChapters(db: Database, novelId: string, keptId: string): void {
  // Takes acts in any state, so active chapters in a hidden act are archived too.
  const acts = db.select({ id: actsTable.id }).from(actsTable).where(eq(actsTable.novelId, novelId));
  const others = and(
    inArray(chaptersTable.actId, acts),
    eq(chaptersTable.state, 'active'),
    ne(chaptersTable.id, keptId),
  );
  db.update(chaptersTable).set({ state: 'archived' }).where(others).run();
}
