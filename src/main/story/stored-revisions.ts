import { and, desc, eq, ne, type SQL, sql } from 'drizzle-orm';
import { dateOfChange } from '../records/dates';
import type { Database } from '../storage/database';
import type { revisionContent } from '../storage/scene-text';
import { sceneRevisionsTable } from '../storage/schema';

const { id, sceneId, novelId, contentHash, createdAt } = sceneRevisionsTable;

type Row = typeof sceneRevisionsTable.$inferSelect;
type NewRevision = Pick<Row, 'sceneId' | 'novelId' | 'source'> & ReturnType<typeof revisionContent>;

/** The newest revision of a scene without its text, which is long. `condition` may exclude later ones. */
const newestWith = (db: Database, scene: string, condition?: SQL) =>
  db
    .select({ id, sceneId, novelId, contentHash, createdAt })
    .from(sceneRevisionsTable)
    .where(and(eq(sceneId, scene), condition))
    .orderBy(desc(createdAt), desc(sql`rowid`))
    .limit(1)
    .get();

export const newestRevision = (db: Database, sceneId: string) => newestWith(db, sceneId);

export const revisionWithText = (db: Database, sceneId: string, hash: string) =>
  newestWith(db, sceneId, eq(contentHash, hash));

export const revisionWithOtherText = (db: Database, sceneId: string, hash: string) =>
  newestWith(db, sceneId, ne(contentHash, hash));

/** Adds a revision, later than the others of the scene, since revisions are sorted by date. */
export function addRevision(db: Database, revision: NewRevision, date?: string): Row {
  const newest = newestRevision(db, revision.sceneId);
  const next = newest ? dateOfChange({ updatedAt: newest.createdAt }) : new Date().toISOString();
  const createdAt = date ?? next;
  return db
    .insert(sceneRevisionsTable)
    .values({ ...revision, createdAt, updatedAt: createdAt })
    .returning()
    .get();
}
