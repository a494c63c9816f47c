import { and, eq, notExists } from 'drizzle-orm';
import type { Database } from './database';
import { logger } from './logging';
import { revisionContent } from './scene-text';
import { actsTable, chaptersTable, sceneRevisionsTable, scenesTable } from './schema';

const log = logger.child('DB');

/** Gives every visible scene without a revision its first one. */
export function backfillSceneRevisions(db: Database): void {
  const revisions = db
    .select()
    .from(sceneRevisionsTable)
    .where(eq(sceneRevisionsTable.sceneId, scenesTable.id));
  try {
    const count = db.transaction((tx) => {
      const scenes = tx
        .select({
          sceneId: scenesTable.id,
          novelId: actsTable.novelId,
          createdAt: scenesTable.createdAt,
          updatedAt: scenesTable.updatedAt,
        })
        .from(scenesTable)
        .leftJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
        .leftJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
        .where(and(eq(scenesTable.state, 'active'), notExists(revisions)))
        .all();
      for (const scene of scenes) {
        const { content } = tx
          .select({ content: scenesTable.content })
          .from(scenesTable)
          .where(eq(scenesTable.id, scene.sceneId))
          .get()!;
        tx.insert(sceneRevisionsTable)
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
