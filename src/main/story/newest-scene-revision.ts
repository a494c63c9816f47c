import { desc, eq, sql } from 'drizzle-orm';
import type { Connection } from '../storage/database';
import { sceneRevisionsTable } from '../storage/schema';

/** A prepared query for the newest revision of a scene, without its document. */
export function newestSceneRevision(connection: Connection) {
  const { id, sceneId, contentHash, createdAt } = sceneRevisionsTable;
  return connection
    .select({ id, contentHash, createdAt })
    .from(sceneRevisionsTable)
    .where(eq(sceneId, sql.placeholder('sceneId')))
    .orderBy(desc(createdAt), desc(sql`rowid`))
    .limit(1)
    .prepare();
}
