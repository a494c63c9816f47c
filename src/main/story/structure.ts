import { and, eq, inArray, type SQL, sql } from 'drizzle-orm';
import type { ViewPositionEntryType } from '#shared/records/novels';
import type { ChangedThing } from '#shared/records/undo';
import type { Connection } from '../storage/database';
import {
  actsTable,
  chaptersTable,
  novelViewPositionsTable,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
} from '../storage/schema';
import { actLevel, chapterLevel, sceneLevel, siblingOrder, visibleUnder } from './positions';

/** The condition for visible scenes, in a query that joins scenes with their chapters and acts. */
export const visibleScene: SQL = and(
  eq(scenesTable.state, 'active'),
  eq(chaptersTable.state, 'active'),
  eq(actsTable.state, 'active'),
)!;

/** The order of the scenes in the story, for the same query. */
export const storyOrder: SQL[] = [actLevel, chapterLevel, sceneLevel].flatMap(siblingOrder);

/** The ids of all visible scenes of a novel, in their order. */
export function sceneIdsOfNovel(connection: Connection, novelId: string): string[] {
  return connection
    .select({ id: scenesTable.id })
    .from(scenesTable)
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(and(eq(actsTable.novelId, novelId), visibleScene))
    .orderBy(...storyOrder)
    .all()
    .map((scene) => scene.id);
}

export function novelIdOfAct(connection: Connection, actId: string): string | null {
  const act = connection
    .select({ novelId: actsTable.novelId })
    .from(actsTable)
    .where(eq(actsTable.id, actId))
    .get();
  return act?.novelId ?? null;
}

export function novelIdOfChapter(connection: Connection, chapterId: string): string | null {
  const act = connection
    .select({ novelId: actsTable.novelId })
    .from(chaptersTable)
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(eq(chaptersTable.id, chapterId))
    .get();
  return act?.novelId ?? null;
}

export function novelIdOfScene(connection: Connection, sceneId: string): string | null {
  const act = connection
    .select({ novelId: actsTable.novelId })
    .from(scenesTable)
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(eq(scenesTable.id, sceneId))
    .get();
  return act?.novelId ?? null;
}

/**
 * The act for a chapter that is restored: its own, or the first one of the novel if a change of structure mode has
 * archived its own. Null if its act is deleted.
 */
export function placeForChapter(connection: Connection, actId: string): string | null {
  const act = connection.select().from(actsTable).where(eq(actsTable.id, actId)).get();
  if (act?.state !== 'archived') return act?.state === 'active' ? actId : null;
  const first = connection
    .select({ id: actsTable.id })
    .from(actsTable)
    .where(visibleUnder(actLevel, act.novelId))
    .orderBy(...siblingOrder(actLevel))
    .get();
  return first?.id ?? null;
}

/** The chapter for a scene that is restored, chosen in the same way. */
export function placeForScene(connection: Connection, chapterId: string): string | null {
  const chapter = connection.select().from(chaptersTable).where(eq(chaptersTable.id, chapterId)).get();
  if (chapter?.state !== 'archived') return chapter?.state === 'active' ? chapterId : null;
  const first = connection
    .select({ id: chaptersTable.id })
    .from(chaptersTable)
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(
      and(
        eq(actsTable.novelId, novelIdOfAct(connection, chapter.actId)!),
        eq(actsTable.state, 'active'),
        eq(chaptersTable.state, 'active'),
      ),
    )
    .orderBy(...siblingOrder(actLevel), ...siblingOrder(chapterLevel))
    .get();
  return first?.id ?? null;
}

/** The chapter and the act that contain a record, even if they are deleted. */
export function containersOf(connection: Connection, { entityType, entityId }: ChangedThing): ChangedThing[] {
  if (entityType === 'scene') {
    const ofScene = eq(scenesTable.id, entityId);
    const scene = connection
      .select({ entityId: scenesTable.chapterId })
      .from(scenesTable)
      .where(ofScene)
      .get();
    const chapter = scene && ({ entityType: 'chapter', ...scene } as const);
    return chapter ? [chapter, ...containersOf(connection, chapter)] : [];
  }
  if (entityType !== 'chapter') return [];
  const chapter = connection.select().from(chaptersTable).where(eq(chaptersTable.id, entityId)).get();
  return chapter ? [{ entityType: 'act', entityId: chapter.actId }] : [];
}

const visibleScenesIn = (chapterIds: string[]) =>
  and(inArray(scenesTable.chapterId, chapterIds), eq(scenesTable.state, 'active'));

export function visibleSceneIds(connection: Connection, chapterIds: string[]): string[] {
  return connection
    .select({ id: scenesTable.id })
    .from(scenesTable)
    .where(visibleScenesIn(chapterIds))
    .all()
    .map((scene) => scene.id);
}

/** Clears the remembered view positions at deleted rows. */
export function forgetViewPositions(
  connection: Connection,
  entryType: ViewPositionEntryType,
  entryIds: string[],
): void {
  connection
    .delete(novelViewPositionsTable)
    .where(
      and(
        eq(novelViewPositionsTable.entryType, entryType),
        inArray(novelViewPositionsTable.entryId, entryIds),
      ),
    )
    .run();
}

/** The visible scenes of the chapters in their order. */
export function scenesOfChapters(connection: Connection, chapterIds: string[]) {
  return connection
    .select()
    .from(scenesTable)
    .where(visibleScenesIn(chapterIds))
    .orderBy(...siblingOrder(sceneLevel))
    .all();
}

/** The visible scenes of the chapters with their labels and lore entries. */
export function linkedScenesOfChapters(connection: Connection, chapterIds: string[]) {
  return connection.query.scenesTable
    .findMany({
      where: visibleScenesIn(chapterIds),
      orderBy: siblingOrder(sceneLevel),
      with: {
        scenesLabels: { where: eq(scenesLabelsTable.state, 'active'), with: { label: true } },
        scenesToLoreEntries: { where: eq(scenesToLoreEntries.state, 'active'), with: { loreEntry: true } },
      },
    })
    .sync();
}

/** The visible scenes of the chapters without their texts, and with only the ids of their lore entries. */
export function outlinedScenesOfChapters(connection: Connection, chapterIds: string[]) {
  return connection.query.scenesTable
    .findMany({
      where: visibleScenesIn(chapterIds),
      orderBy: siblingOrder(sceneLevel),
      columns: { content: false },
      extras: { textLength: sql<number | null>`length(${scenesTable.content})`.as('text_length') },
      with: {
        scenesLabels: { where: eq(scenesLabelsTable.state, 'active'), with: { label: true } },
        scenesToLoreEntries: { where: eq(scenesToLoreEntries.state, 'active') },
      },
    })
    .sync();
}

/** The visible chapters of the acts in their order, with the scenes that `readScenes` returns. */
export function chaptersOfActs<SceneRow extends { chapterId: string }>(
  connection: Connection,
  actIds: string[],
  readScenes: (connection: Connection, chapterIds: string[]) => SceneRow[],
) {
  const chapters = connection
    .select()
    .from(chaptersTable)
    .where(and(inArray(chaptersTable.actId, actIds), eq(chaptersTable.state, 'active')))
    .orderBy(...siblingOrder(chapterLevel))
    .all();
  const scenes = readScenes(
    connection,
    chapters.map((chapter) => chapter.id),
  );
  return chapters.map((chapter) => ({
    ...chapter,
    scenes: scenes.filter((scene) => scene.chapterId === chapter.id),
  }));
}
