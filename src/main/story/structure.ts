import { and, eq, inArray, type SQL, sql } from 'drizzle-orm';
import type { ViewPositionEntryType } from '#shared/records/novels';
import type { ChangedThing } from '#shared/records/undo';
import type { Database } from '../storage/database';
import { isOneOf, prepared, type Value } from '../storage/prepared';
import {
  actsTable,
  chaptersTable,
  novelViewPositionsTable,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
} from '../storage/schema';
import { actLevel, chapterLevel, type Level, sceneLevel, siblingOrder, visibleUnder } from './positions';

/** The condition for visible scenes, in a query that joins scenes with their chapters and acts. */
export const visibleScene: SQL = and(
  eq(scenesTable.state, 'active'),
  eq(chaptersTable.state, 'active'),
  eq(actsTable.state, 'active'),
)!;

/** The order of the scenes in the story, for the same query. */
export const storyOrder: SQL[] = [actLevel, chapterLevel, sceneLevel].flatMap(siblingOrder);

/** The visible ones of these scenes, each with its chapter and its act. */
export const readVisibleScenes = prepared((db, ids: Value<string[]>) =>
  db
    .select({ scene: scenesTable, chapter: chaptersTable, act: actsTable })
    .from(scenesTable)
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(and(isOneOf(scenesTable.id, ids), visibleScene)),
);

const scenesOfNovel = prepared((db, novelId: Value<string>) =>
  db
    .select({ id: scenesTable.id })
    .from(scenesTable)
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(and(eq(actsTable.novelId, novelId), visibleScene))
    .orderBy(...storyOrder),
);

/** The ids of all visible scenes of a novel, in their order. */
export const sceneIdsOfNovel = (db: Database, novelId: string): string[] =>
  scenesOfNovel(db, novelId).map((scene) => scene.id);

/** The ids of all visible chapters of a novel, in their order. */
export function chapterIdsOfNovel(db: Database, novelId: string): string[] {
  return db
    .select({ id: chaptersTable.id })
    .from(chaptersTable)
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(and(visibleUnder(actLevel, novelId), eq(chaptersTable.state, 'active')))
    .orderBy(...siblingOrder(actLevel), ...siblingOrder(chapterLevel))
    .all()
    .map((chapter) => chapter.id);
}

function parentIdOf(db: Database, { table, parent }: Level, id: string): string | null {
  const row = db.select({ parentId: parent }).from(table).where(eq(table.id, id)).get();
  return (row?.parentId as string | undefined) ?? null;
}

/** The novel of an act, a chapter or a scene, also of a deleted one. */
export function novelIdOf(db: Database, level: Level, id: string): string | null {
  const parentId = parentIdOf(db, level, id);
  return level.above && parentId ? novelIdOf(db, level.above, parentId) : parentId;
}

/** The chapter and the act that contain a record, even if they are deleted. */
export function containersOf(db: Database, { entityType, entityId }: ChangedThing): ChangedThing[] {
  const level = [chapterLevel, sceneLevel].find(({ name }) => name === entityType);
  const parentId = level && parentIdOf(db, level, entityId);
  if (!parentId) return [];
  const parent = { entityType: level.above!.name, entityId: parentId };
  return [parent, ...containersOf(db, parent)];
}

const visibleScenesIn = (chapterIds: string[] | Value<string[]>) =>
  and(isOneOf(scenesTable.chapterId, chapterIds), eq(scenesTable.state, 'active'));

export function visibleSceneIds(db: Database, chapterIds: string[]): string[] {
  return db
    .select({ id: scenesTable.id })
    .from(scenesTable)
    .where(visibleScenesIn(chapterIds))
    .all()
    .map((scene) => scene.id);
}

/** Clears the remembered view positions at deleted rows. */
export function forgetViewPositions(
  db: Database,
  entryType: ViewPositionEntryType,
  entryIds: string[],
): void {
  db.delete(novelViewPositionsTable)
    .where(
      and(
        eq(novelViewPositionsTable.entryType, entryType),
        inArray(novelViewPositionsTable.entryId, entryIds),
      ),
    )
    .run();
}

/** The visible scenes of the chapters in their order. */
export const scenesOfChapters = prepared((db, chapterIds: Value<string[]>) =>
  db
    .select()
    .from(scenesTable)
    .where(visibleScenesIn(chapterIds))
    .orderBy(...siblingOrder(sceneLevel)),
);

/** The visible scenes of the chapters with their labels and lore entries. */
export const linkedScenesOfChapters = prepared((db, chapterIds: Value<string[]>) =>
  db.query.scenesTable.findMany({
    where: visibleScenesIn(chapterIds),
    orderBy: siblingOrder(sceneLevel),
    with: {
      scenesLabels: { where: eq(scenesLabelsTable.state, 'active'), with: { label: true } },
      scenesToLoreEntries: { where: eq(scenesToLoreEntries.state, 'active'), with: { loreEntry: true } },
    },
  }),
);

/** The visible scenes of the chapters without their texts, and with only the ids of their lore entries. */
export const outlinedScenesOfChapters = prepared((db, chapterIds: Value<string[]>) =>
  db.query.scenesTable.findMany({
    where: visibleScenesIn(chapterIds),
    orderBy: siblingOrder(sceneLevel),
    columns: { content: false },
    extras: { textLength: sql<number | null>`length(${scenesTable.content})`.as('text_length') },
    with: {
      scenesLabels: { where: eq(scenesLabelsTable.state, 'active'), with: { label: true } },
      scenesToLoreEntries: { where: eq(scenesToLoreEntries.state, 'active') },
    },
  }),
);

/** The visible acts of a novel in their order. */
export const actsOfNovel = prepared((db, novelId: Value<string>) =>
  db
    .select()
    .from(actsTable)
    .where(and(eq(actsTable.novelId, novelId), eq(actsTable.state, 'active')))
    .orderBy(...siblingOrder(actLevel)),
);

const chaptersIn = prepared((db, actIds: Value<string[]>) =>
  db
    .select()
    .from(chaptersTable)
    .where(and(isOneOf(chaptersTable.actId, actIds), eq(chaptersTable.state, 'active')))
    .orderBy(...siblingOrder(chapterLevel)),
);

/** The visible chapters of the acts in their order, with the scenes that `readScenes` returns. */
export function chaptersOfActs<SceneRow extends { chapterId: string }>(
  db: Database,
  actIds: string[],
  readScenes: (db: Database, chapterIds: string[]) => SceneRow[],
) {
  const chapters = chaptersIn(db, actIds);
  const scenes = readScenes(
    db,
    chapters.map((chapter) => chapter.id),
  );
  return chapters.map((chapter) => ({
    ...chapter,
    scenes: scenes.filter((scene) => scene.chapterId === chapter.id),
  }));
}
