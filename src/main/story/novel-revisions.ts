import { and, asc, desc, eq, gte, inArray, lt, or, type SQL, sql } from 'drizzle-orm';
import { z } from 'zod';
import {
  NovelRevision,
  NovelRevisionCreateInput,
  type NovelRevisionSource,
  type NovelStructureSnapshot,
  REVISIONS_PER_PAGE,
  RevisionEntry,
  type RevisionFilter,
} from '#shared/records/revisions';
import { dateAfter } from '../records/dates';
import { readRow } from '../records/listing';
import { same } from '../records/patches';
import { RecordModel } from '../records/record-model';
import type { Connection, Database } from '../storage/database';
import { readStoredText, revisionContent, storedContentHash } from '../storage/scene-text';
import {
  actsTable,
  chaptersTable,
  novelRevisionsTable,
  novelsTable,
  sceneRevisionsTable,
  scenesTable,
} from '../storage/schema';
import { StoredRevisions } from './stored-revisions';

const { id } = novelRevisionsTable;

type SceneRevisionMap = NovelRevision['sceneRevisionMap'];
type Row = typeof novelRevisionsTable.$inferSelect;

/** The revisions of novels. Each stores the structure of the novel and the ids of its scenes' current revisions. */
export class NovelRevisionsModel extends RecordModel<NovelRevision, Row, { novelId?: string }> {
  private readonly hashes = new StoredTextHashes();

  constructor(db: Database) {
    super(db, {
      table: novelRevisionsTable,
      schema: z.preprocess(toRevision, NovelRevision),
      name: 'novel revision',
      filters: ['novelId'],
      sortable: ['id', 'createdAt', 'updatedAt'],
      sort: { field: 'createdAt', order: 'DESC' },
      perPage: 50,
      maxPerPage: 200,
    });
  }

  /** A page of a novel's revisions, newest first, with all older ones that the writer has named. */
  history(novelId: string, { before, ids }: RevisionFilter = {}): RevisionEntry[] {
    const { id, source, label, createdAt } = novelRevisionsTable;
    const ofNovel = eq(novelRevisionsTable.novelId, novelId);
    // The rows are large, so the revisions are numbered through an index and only the listed ones are read.
    const placed = this.db
      .select({
        row: sql<number>`rowid`.as('row'),
        number: sql<number>`row_number() over (order by created_at, rowid)`.as('number'),
      })
      .from(novelRevisionsTable)
      .where(ofNovel)
      .as('placed');
    const isOneOf = (condition: SQL) =>
      inArray(
        placed.row,
        this.db.select({ row: sql`rowid` }).from(novelRevisionsTable).where(and(ofNovel, condition)),
      );
    const end = before ?? sql`${this.db.$count(novelRevisionsTable, ofNovel)} + 1`;
    const isInStretch = and(
      lt(placed.number, end),
      or(gte(placed.number, sql`${end} - ${REVISIONS_PER_PAGE}`), isOneOf(sql`trim(${label}) <> ''`)),
    );
    return this.db
      .select({ id, source, label, createdAt, number: placed.number })
      .from(placed)
      .innerJoin(novelRevisionsTable, eq(placed.row, sql`${novelRevisionsTable}.rowid`))
      .where(ids ? isOneOf(inArray(id, ids)) : isInStretch)
      .orderBy(desc(placed.number))
      .all()
      .map((row) => readRow(RevisionEntry, 'novel revision', row));
  }

  create(payload: NovelRevisionCreateInput): NovelRevision {
    const input = NovelRevisionCreateInput.parse(payload);
    return this.createSnapshot(input, { sourceDefault: 'manual', skipIfUnchanged: false });
  }

  /**
   * Stores an automatic revision, or returns the newest one if nothing has changed. `inPlaceOf` is an earlier
   * revision of the same change, which is replaced.
   */
  createAuto(payload: NovelRevisionCreateInput, inPlaceOf?: string): NovelRevision {
    const input = NovelRevisionCreateInput.parse(payload);
    return this.createSnapshot(input, { sourceDefault: 'auto', skipIfUnchanged: true, inPlaceOf });
  }

  createSnapshot(
    { novelId, source: requestedSource, label }: NovelRevisionCreateInput,
    {
      sourceDefault,
      skipIfUnchanged,
      inPlaceOf,
    }: { sourceDefault: NovelRevisionSource; skipIfUnchanged: boolean; inPlaceOf?: string },
  ): NovelRevision {
    const source = requestedSource ?? sourceDefault;
    return this.db.transaction((tx) => {
      const structureJson = readStructure(tx, novelId);
      const texts = currentRevisions(tx, structureJson, this.hashes, { novelId, source });
      const sceneRevisionMap = Object.fromEntries(texts.map(({ sceneId, id }) => [sceneId, id]));
      const newest = this.newest(tx, novelId);
      const isUnchanged =
        newest &&
        same(newest.structureJson, structureJson) &&
        this.isSameSceneRevisionMap(newest.sceneRevisionMap, sceneRevisionMap);
      if (skipIfUnchanged && isUnchanged) return this.read(newest);
      if (inPlaceOf) {
        const { source, label } = novelRevisionsTable;
        const isOwn = and(eq(id, inPlaceOf), eq(source, 'auto'), sql`coalesce(trim(${label}), '') = ''`);
        tx.delete(novelRevisionsTable).where(isOwn).run();
      }
      // The revision must not be older than its texts, even if the clock was set back. Before `deleteReplaced` deletes a
      // text, it looks only in later revisions for it.
      const now = dateAfter(newest, ...texts);
      const values = {
        novelId,
        source,
        label,
        structureJson,
        sceneRevisionMap,
        createdAt: now,
        updatedAt: now,
      };
      return this.read(tx.insert(novelRevisionsTable).values(values).returning().get());
    });
  }

  isSameSceneRevisionMap(one: SceneRevisionMap = {}, other: SceneRevisionMap = {}): boolean {
    const sceneIds = Object.keys(one);
    return (
      sceneIds.length === Object.keys(other).length &&
      sceneIds.every((sceneId) => one[sceneId] === other[sceneId])
    );
  }

  private newest(connection: Connection, novelId: string): Row | undefined {
    return connection
      .select()
      .from(novelRevisionsTable)
      .where(eq(novelRevisionsTable.novelId, novelId))
      .orderBy(desc(novelRevisionsTable.createdAt), desc(sql`rowid`))
      .limit(1)
      .get();
  }
}

function toRevision(row: unknown) {
  const { structureJson, ...values } = row as Row;
  return { ...values, structure: structureJson };
}

function readStructure(connection: Connection, novelId: string): NovelStructureSnapshot {
  const novel = connection
    .select({ structureMode: novelsTable.structureMode })
    .from(novelsTable)
    .where(eq(novelsTable.id, novelId))
    .get();
  if (!novel) throw new Error('Novel not found for revision snapshot');
  const heading = { id: true, title: true, numerate: true, position: true } as const;
  const acts = connection.query.actsTable
    .findMany({
      columns: heading,
      where: and(eq(actsTable.novelId, novelId), eq(actsTable.state, 'active')),
      orderBy: asc(actsTable.position),
      with: {
        chapters: {
          columns: heading,
          where: eq(chaptersTable.state, 'active'),
          orderBy: asc(chaptersTable.position),
          with: {
            scenes: {
              columns: { id: true, subtitle: true, position: true },
              where: eq(scenesTable.state, 'active'),
              orderBy: asc(scenesTable.position),
            },
          },
        },
      },
    })
    .sync();
  return { structureMode: novel.structureMode, acts };
}

/** Finds the revision with the current text of each scene, and stores missing ones. */
function currentRevisions(
  connection: Connection,
  { acts }: NovelStructureSnapshot,
  storedHashes: StoredTextHashes,
  origin: { novelId: string; source: NovelRevisionSource },
) {
  const sceneIds = acts
    .flatMap((act) => act.chapters)
    .flatMap((chapter) => chapter.scenes)
    .map((scene) => scene.id);
  const hashes = storedHashes.read(connection, sceneIds);
  const stored = new StoredRevisions(connection);
  return sceneIds.map((sceneId) => {
    const newest = stored.newest(sceneId);
    const hash = hashes.get(sceneId)!;
    if (newest?.contentHash === hash) return newest;
    // An undo has returned to an earlier text.
    const earlier = stored.withText(sceneId, hash);
    if (earlier) return earlier;
    const { json } = connection
      .select({ json: sql<string | null>`CAST(${scenesTable.content} AS TEXT)` })
      .from(scenesTable)
      .where(eq(scenesTable.id, sceneId))
      .get()!;
    const revision = revisionContent(readStoredText(json));
    // The hashes also differ if an editor has only added ids to the paragraphs.
    if (newest && textOf(connection, newest.id) === revision.contentText) return newest;
    return stored.add({ ...origin, ...revision, sceneId });
  });
}

/**
 * The hashes of the stored texts. They are computed from the stored JSON, since parsing all documents would take too
 * long, and only for scenes that have changed since the last revision.
 */
class StoredTextHashes {
  private readonly cachedHashes = new Map<string, { version: string; hash: string }>();

  read(connection: Connection, sceneIds: string[]): Map<string, string> {
    const { id, content, updatedAt } = scenesTable;
    // The date alone is not enough: pending text is accepted without a new one.
    const version = sql<string>`concat(${updatedAt}, ' ', octet_length(${content}))`;
    const scenes = connection.select({ id, version }).from(scenesTable).where(inArray(id, sceneIds)).all();
    const text = connection
      .select({ json: sql<Buffer | null>`CAST(${content} AS BLOB)` })
      .from(scenesTable)
      .where(eq(id, sql.placeholder('id')))
      .prepare();
    for (const { id, version } of scenes)
      if (this.cachedHashes.get(id)?.version !== version)
        this.cachedHashes.set(id, { version, hash: storedContentHash(text.get({ id })!.json) });
    return new Map(scenes.map(({ id }) => [id, this.cachedHashes.get(id)!.hash]));
  }
}

function textOf(connection: Connection, revisionId: string): string | undefined {
  return connection
    .select({ text: sceneRevisionsTable.contentText })
    .from(sceneRevisionsTable)
    .where(eq(sceneRevisionsTable.id, revisionId))
    .get()?.text;
}
