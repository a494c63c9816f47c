import { and, asc, countDistinct, desc, eq, inArray, isNull, ne, notExists, sql } from 'drizzle-orm';
import type { NovelStructureSnapshot } from '#shared/records/revisions';
import type { Connection } from '../storage/database';
import { actsTable, chaptersTable, novelsTable, scenesTable, undoHistoryTable } from '../storage/schema';
import { actLevel, chapterLevel, type Level, type Place, place, sceneLevel, visibleUnder } from './positions';
import { visibleScene } from './structure';

/*
 * A novel without acts, or without chapters, still has one of them, which holds everything visible. What such a
 * change leaves empty is deleted. An act or chapter that still holds something the writer had deleted is
 * archived: out of sight, so that this deletion can be undone later.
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

/** A novel has no more acts or chapters than its mode shows. */
export function keepToStructureMode(connection: Connection, novelId: string): void {
  const novel = connection.select().from(novelsTable).where(eq(novelsTable.id, novelId)).get();
  const { acts, chapters } = countStructure(connection, novelId);
  if (novel?.structureMode === 'chapters_scenes' && acts > 1) flattenToChaptersOnly(connection, novelId);
  if (novel?.structureMode === 'scenes_only' && chapters > 1) flattenToScenesOnly(connection, novelId);
}

export function flattenToChaptersOnly(connection: Connection, novelId: string): void {
  const updatedAt = new Date().toISOString();
  const act = ensureDefaultAct(connection, novelId);
  chapterIdsInOrder(connection, novelId).forEach((id, index) => {
    const place = { actId: act.id, position: index + 1, updatedAt };
    connection.update(chaptersTable).set(place).where(eq(chaptersTable.id, id)).run();
  });
  connection.update(actsTable).set({ position: 1, updatedAt }).where(eq(actsTable.id, act.id)).run();
  retireOtherActs(connection, novelId, act.id);
}

export function flattenToScenesOnly(connection: Connection, novelId: string): void {
  const updatedAt = new Date().toISOString();
  const act = ensureDefaultAct(connection, novelId);
  const sceneIds = sceneIdsInOrder(connection, novelId);
  const [first] = chapterIdsInOrder(connection, novelId);
  const chapterId = first ?? ensureDefaultChapter(connection, act.id).id;
  connection
    .update(chaptersTable)
    .set({ title: '', actId: act.id, position: 1, updatedAt })
    .where(eq(chaptersTable.id, chapterId))
    .run();
  const places = sceneIds.map((id, index): Place => [id, index + 1]);
  place(connection, sceneLevel, places, { chapterId, updatedAt });
  retireOtherChapters(connection, novelId, chapterId);
  connection
    .update(actsTable)
    .set({ title: '', position: 1, updatedAt })
    .where(eq(actsTable.id, act.id))
    .run();
  retireOtherActs(connection, novelId, act.id);
}

export function ensureDefaultAct(connection: Connection, novelId: string): { id: string } {
  const first = connection
    .select()
    .from(actsTable)
    .where(visibleUnder(actLevel, novelId))
    .orderBy(asc(actsTable.position), asc(actsTable.id))
    .get();
  return first ?? bringBack(connection, actLevel, novelId, firstAct) ?? insertFirstAct(connection, novelId);
}

export function ensureDefaultChapter(connection: Connection, actId: string): { id: string } {
  const first = connection
    .select()
    .from(chaptersTable)
    .where(visibleUnder(chapterLevel, actId))
    .orderBy(asc(chaptersTable.position), asc(chaptersTable.id))
    .get();
  return (
    first ?? bringBack(connection, chapterLevel, actId, firstChapter) ?? insertFirstChapter(connection, actId)
  );
}

const firstAct = { title: 'Untitled Act', numerate: true, position: 1 };
const firstChapter = { ...firstAct, title: 'Untitled Chapter' };

export function insertFirstAct(connection: Connection, novelId: string) {
  const now = new Date().toISOString();
  const values = { novelId, ...firstAct, createdAt: now, updatedAt: now };
  return connection.insert(actsTable).values(values).returning().get();
}

export function insertFirstChapter(connection: Connection, actId: string) {
  const now = new Date().toISOString();
  const values = { actId, ...firstChapter, createdAt: now, updatedAt: now };
  return connection.insert(chaptersTable).values(values).returning().get();
}

/** The one that was put away last: a change that is made again finds in it what it held before. */
function bringBack(
  connection: Connection,
  { table, parent }: Level,
  parentId: string,
  values: typeof firstAct,
): { id: string } | undefined {
  const last = connection
    .select({ id: table.id })
    .from(table)
    .where(and(eq(parent, parentId), eq(table.state, 'archived')))
    .orderBy(desc(table.updatedAt))
    .limit(1)
    .get();
  if (!last) return;
  const updatedAt = new Date().toISOString();
  connection
    .update(table)
    .set({ ...values, state: 'active', updatedAt })
    .where(eq(table.id, last.id))
    .run();
  return last;
}

type SnapshotHeading = Omit<NovelStructureSnapshot['acts'][number], 'chapters'>;

/**
 * Puts the acts, chapters and scenes of a snapshot back into their places. What came since then stays, and so does what
 * the writer has deleted: it comes back with the undo of its deletion, with all that was hidden with it.
 */
export function restoreStructure(
  connection: Connection,
  novelId: string,
  { acts }: NovelStructureSnapshot,
): void {
  const now = new Date().toISOString();
  const heading = ({ title, numerate, position }: SnapshotHeading, index: number) => ({
    title: title ?? '',
    numerate: numerate ?? null,
    position: position ?? index + 1,
    state: 'active' as const,
    updatedAt: now,
  });

  acts.forEach((act, index) => {
    const values = heading(act, index);
    connection
      .insert(actsTable)
      .values({ ...values, id: act.id, novelId, createdAt: now })
      .onConflictDoUpdate({ target: actsTable.id, set: values, setWhere: ne(actsTable.state, 'deleted') })
      .run();
  });
  for (const act of visibleOf(connection, actLevel, acts)) {
    act.chapters.forEach((chapter, index) => {
      const values = { ...heading(chapter, index), actId: act.id };
      const state = sql`iif(${chaptersTable.state} = 'deleted', 'deleted', 'active')`;
      connection
        .insert(chaptersTable)
        .values({ ...values, id: chapter.id, createdAt: now })
        .onConflictDoUpdate({
          target: chaptersTable.id,
          set: { ...values, state },
          setWhere: ne(chaptersTable.state, 'act_deleted'),
        })
        .run();
    });
  }
  const chapters = acts.flatMap((act) => act.chapters);
  for (const chapter of visibleOf(connection, chapterLevel, chapters)) {
    chapter.scenes.forEach((scene, index) => {
      const place = { chapterId: chapter.id, position: scene.position ?? index + 1, updatedAt: now };
      connection
        .update(scenesTable)
        .set(place)
        .where(and(eq(scenesTable.id, scene.id), inArray(scenesTable.state, ['active', 'deleted'])))
        .run();
    });
  }
  putAwayDefaults(connection, novelId, new Set(acts.flatMap(idsOf)));
}

function visibleOf<Heading extends SnapshotHeading>(
  connection: Connection,
  { table }: Level,
  headings: Heading[],
): Heading[] {
  const ids = headings.map(({ id }) => id);
  const rows = connection
    .select({ id: table.id })
    .from(table)
    .where(and(inArray(table.id, ids), eq(table.state, 'active')))
    .all();
  const visible = new Set(rows.map(({ id }) => id));
  return headings.filter(({ id }) => visible.has(id));
}

const idsOf = (act: NovelStructureSnapshot['acts'][number]) => [act.id, ...act.chapters.map(({ id }) => id)];

/** A change of structure mode may have made an act or a chapter itself. It goes unless the writer has used it. */
function putAwayDefaults(connection: Connection, novelId: string, named: Set<string>): void {
  const updatedAt = new Date().toISOString();
  const putAway = ({ table }: Level, children: Level, ids: string[]) => {
    for (const id of ids) {
      if (named.has(id) || isUsed(connection, children, id)) continue;
      connection.update(table).set({ state: 'archived', updatedAt }).where(eq(table.id, id)).run();
    }
  };
  putAway(chapterLevel, sceneLevel, chapterIdsInOrder(connection, novelId));
  const acts = connection.select().from(actsTable).where(visibleUnder(actLevel, novelId)).all();
  putAway(
    actLevel,
    chapterLevel,
    acts.map(({ id }) => id),
  );
}

/** Holds something, or has been changed since. */
function isUsed(connection: Connection, children: Level, id: string): boolean {
  const ofIt = and(eq(undoHistoryTable.entityId, id), isNull(undoHistoryTable.undoneAt));
  return (
    connection.select().from(children.table).where(visibleUnder(children, id)).limit(1).get() !== undefined ||
    connection.select().from(undoHistoryTable).where(ofIt).limit(1).get() !== undefined
  );
}

function chapterIdsInOrder(connection: Connection, novelId: string): string[] {
  return connection
    .select({ id: chaptersTable.id })
    .from(chaptersTable)
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(and(visibleUnder(actLevel, novelId), eq(chaptersTable.state, 'active')))
    .orderBy(asc(actsTable.position), asc(actsTable.id), asc(chaptersTable.position), asc(chaptersTable.id))
    .all()
    .map((chapter) => chapter.id);
}

function sceneIdsInOrder(connection: Connection, novelId: string): string[] {
  return connection
    .select({ id: scenesTable.id })
    .from(scenesTable)
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(and(eq(actsTable.novelId, novelId), visibleScene))
    .orderBy(
      asc(actsTable.position),
      asc(actsTable.id),
      asc(chaptersTable.position),
      asc(chaptersTable.id),
      asc(scenesTable.position),
      asc(scenesTable.id),
    )
    .all()
    .map((scene) => scene.id);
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
