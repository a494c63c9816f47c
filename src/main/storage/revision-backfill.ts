/*
 * Gives active scenes that have no revision a first one, made from their current content. One
 * query finds the scenes without their texts, and each text is then read on its own just before
 * its revision is inserted. All inserts share one transaction, so an error undoes them all, and it
 * is logged instead of thrown.
 */
import { and, eq, inArray, notInArray } from 'drizzle-orm';
import type { Database } from './database';
import { logger } from './logging';
import { revisionContent } from './scene-text';
import { actsTable, chaptersTable, sceneRevisionsTable, scenesTable } from './schema';

const log = logger.child('DB');

/** Creates a first revision for every visible scene without one. */
export function backfillSceneRevisions(db: Database): void {
  // The query uses only indexes, so that a start does not read any texts.
  const revisions = db.select({ sceneId: sceneRevisionsTable.sceneId }).from(sceneRevisionsTable);
  const withoutRevision = db
    .select({ id: scenesTable.id })
    .from(scenesTable)
    .where(notInArray(scenesTable.id, revisions));
  try {
    const count = db.transaction(() => {
      // The left joins keep a scene whose chapter or act is missing; its novelId is then null.
      const scenes = db
        .select({
          sceneId: scenesTable.id,
          novelId: actsTable.novelId,
          createdAt: scenesTable.createdAt,
          updatedAt: scenesTable.updatedAt,
        })
        .from(scenesTable)
        .leftJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
        .leftJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
        .where(and(inArray(scenesTable.id, withoutRevision), eq(scenesTable.state, 'active')))
        .all();
      for (const scene of scenes) {
        const { content } = db
          .select({ content: scenesTable.content })
          .from(scenesTable)
          .where(eq(scenesTable.id, scene.sceneId))
          .get()!;
        // The spread also copies the scene's own timestamps, so the revision carries those and not
        // the time of the backfill.
        db.insert(sceneRevisionsTable)
          .values({ ...scene, ...revisionContent(content), source: 'import' })
          .run();
      }
      return scenes.length;
    });
    if (count) log.info(`Backfilled ${count} scene revision(s).`);
  } catch (error) {
    log.warn('Scene revision backfill skipped (non-fatal):', error);
  }
}
