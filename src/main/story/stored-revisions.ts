/*
 * Finds and adds the stored revisions of a scene. The three lookups share one query and differ in
 * their condition on the content hash. Adding uses the newest revision to choose a date that keeps
 * the order.
 */
import { and, desc, eq, ne, type SQL, sql } from 'drizzle-orm';
import { dateOfChange } from '../records/dates';
import type { Database } from '../storage/database';
import { prepared, type Value } from '../storage/prepared';
import type { revisionContent } from '../storage/scene-text';
import { sceneRevisionsTable } from '../storage/schema';

const { id, sceneId, novelId, contentHash, createdAt } = sceneRevisionsTable;

type Row = typeof sceneRevisionsTable.$inferSelect;
type NewRevision = Pick<Row, 'sceneId' | 'novelId' | 'source'> & ReturnType<typeof revisionContent>;

/** The newest revision of a scene without its text, which is long. `condition` may exclude later ones. */
const newestWith = (condition?: (hash: Value<string>) => SQL) => {
  // The row id decides between revisions with the same date, so the one inserted later counts as
  // newer. Without a condition, `and` skips the missing part and the hash has no effect.
  const query = prepared((db, scene: Value<string>, hash: Value<string>) =>
    db
      .select({ id, sceneId, novelId, contentHash, createdAt })
      .from(sceneRevisionsTable)
      .where(and(eq(sceneId, scene), condition?.(hash)))
      .orderBy(desc(createdAt), desc(sql`rowid`))
      .limit(1),
  );
  return (db: Database, sceneId: string, hash = '') => query(db, sceneId, hash)[0];
};

export const newestRevision = newestWith();
export const revisionWithText = newestWith((hash) => eq(contentHash, hash));
/**
 * With the hashes a, b, a from oldest to newest, a search for a finds the third revision by
 * `revisionWithText` and the second by this one.
 */
export const revisionWithOtherText = newestWith((hash) => ne(contentHash, hash));

/** Adds a revision, later than the others of the scene, since revisions are sorted by date. */
export function addRevision(db: Database, revision: NewRevision, date?: string): Row {
  const newest = newestRevision(db, revision.sceneId);
  const next = newest ? dateOfChange({ updatedAt: newest.createdAt }) : new Date().toISOString();
  // A given date is used as it is, so the caller then decides where the revision is sorted.
  const createdAt = date ?? next;
  return db
    .insert(sceneRevisionsTable)
    .values({ ...revision, createdAt, updatedAt: createdAt })
    .returning()
    .get();
}
