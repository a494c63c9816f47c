import { and, desc, eq, getTableColumns, ne, type SQL, sql } from 'drizzle-orm';
import { dateOfChange } from '../records/dates';
import type { Connection } from '../storage/database';
import type { revisionContent } from '../storage/scene-text';
import { generateUniqueString, sceneRevisionsTable } from '../storage/schema';

type Row = typeof sceneRevisionsTable.$inferSelect;
type NewRevision = Pick<Row, 'sceneId' | 'novelId' | 'source'> & ReturnType<typeof revisionContent>;

/** Finds revisions of scenes without reading their texts, and adds new ones. */
export class StoredRevisions {
  private readonly queries;

  constructor(connection: Connection) {
    this.queries = prepareQueries(connection);
  }

  newest(sceneId: string) {
    return this.queries.newest.get({ sceneId });
  }

  withText(sceneId: string, hash: string) {
    return this.queries.withText.get({ sceneId, hash });
  }

  withOtherText(sceneId: string, hash: string) {
    return this.queries.withOtherText.get({ sceneId, hash });
  }

  /** Adds a revision, later than the others of the scene, since revisions are sorted by date. */
  add(revision: NewRevision, date?: string): Row {
    const newest = this.newest(revision.sceneId);
    const next = newest ? dateOfChange({ updatedAt: newest.createdAt }) : new Date().toISOString();
    const createdAt = date ?? next;
    const row = { id: generateUniqueString(), ...revision, createdAt, updatedAt: createdAt };
    this.queries.add.run(row);
    return row;
  }
}

/** Prepared, since an undo or a revision of the novel can concern the texts of many scenes. */
function prepareQueries(connection: Connection) {
  const columns = getTableColumns(sceneRevisionsTable);
  const { id, sceneId, novelId, contentHash, createdAt } = columns;
  const newest = (condition?: SQL) =>
    connection
      .select({ id, sceneId, novelId, contentHash, createdAt })
      .from(sceneRevisionsTable)
      .where(and(eq(sceneId, sql.placeholder('sceneId')), condition))
      .orderBy(desc(createdAt), desc(sql`rowid`))
      .limit(1)
      .prepare();
  const values = Object.fromEntries(Object.keys(columns).map((field) => [field, sql.placeholder(field)]));
  return {
    newest: newest(),
    withText: newest(eq(contentHash, sql.placeholder('hash'))),
    withOtherText: newest(ne(contentHash, sql.placeholder('hash'))),
    add: connection
      .insert(sceneRevisionsTable)
      .values(values as never)
      .prepare(),
  };
}
