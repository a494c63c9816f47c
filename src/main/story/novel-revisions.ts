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
import type { Database } from '../storage/database';
import { isOneOf } from '../storage/prepared';
import { readStoredText, revisionContent, storedContentHash } from '../storage/scene-text';
import {
  actsTable,
  chaptersTable,
  novelRevisionsTable,
  novelsTable,
  sceneRevisionsTable,
  scenesTable,
} from '../storage/schema';
import { readSceneJson } from './scene-texts';
import { addRevision, newestRevision, revisionWithText } from './stored-revisions';

const { id } = novelRevisionsTable;

type SceneRevisionMap = NovelRevision['sceneRevisionMap'];
type Row = typeof novelRevisionsTable.$inferSelect;

/** The revisions of novels. Each stores the structure of the novel and the ids of its scenes' current revisions. */
export class NovelRevisionsModel extends RecordModel<NovelRevision, Row, { novelId?: string }> {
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
    const fits = (condition: SQL) =>
      inArray(
        placed.row,
        this.db.select({ row: sql`rowid` }).from(novelRevisionsTable).where(and(ofNovel, condition)),
      );
    const end = before ?? sql`${this.db.$count(novelRevisionsTable, ofNovel)} + 1`;
    const isOnPage = and(
      lt(placed.number, end),
      or(gte(placed.number, sql`${end} - ${REVISIONS_PER_PAGE}`), fits(sql`trim(${label}) <> ''`)),
    );
    return this.db
      .select({ id, source, label, createdAt, number: placed.number })
      .from(placed)
      .innerJoin(novelRevisionsTable, eq(placed.row, sql`${novelRevisionsTable}.rowid`))
      .where(ids ? fits(inArray(id, ids)) : isOnPage)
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
    return this.db.transaction(() => {
      const structureJson = readStructure(this.db, novelId);
      const texts = currentRevisions(this.db, structureJson, { novelId, source });
      const sceneRevisionMap = Object.fromEntries(texts.map(({ sceneId, id }) => [sceneId, id]));
      const newest = this.newest(novelId);
      const isUnchanged =
        newest &&
        same(newest.structureJson, structureJson) &&
        this.isSameSceneRevisionMap(newest.sceneRevisionMap, sceneRevisionMap);
      if (skipIfUnchanged && isUnchanged) return this.read(newest);
      if (inPlaceOf) {
        const { source, label } = novelRevisionsTable;
        const isOwn = and(eq(id, inPlaceOf), eq(source, 'auto'), sql`coalesce(trim(${label}), '') = ''`);
        this.db.delete(novelRevisionsTable).where(isOwn).run();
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
      return this.read(this.db.insert(novelRevisionsTable).values(values).returning().get());
    });
  }

  isSameSceneRevisionMap(one: SceneRevisionMap = {}, other: SceneRevisionMap = {}): boolean {
    const sceneIds = Object.keys(one);
    return (
      sceneIds.length === Object.keys(other).length &&
      sceneIds.every((sceneId) => one[sceneId] === other[sceneId])
    );
  }

  private newest(novelId: string): Row | undefined {
    return this.db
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

function readStructure(db: Database, novelId: string): NovelStructureSnapshot {
  const novel = db
    .select({ structureMode: novelsTable.structureMode })
    .from(novelsTable)
    .where(eq(novelsTable.id, novelId))
    .get();
  if (!novel) throw new Error('Novel not found for revision snapshot');
  const heading = { id: true, title: true, numerate: true, position: true } as const;
  const acts = db.query.actsTable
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
  db: Database,
  { acts }: NovelStructureSnapshot,
  origin: { novelId: string; source: NovelRevisionSource },
) {
  const { id, sceneId, contentJson, createdAt } = sceneRevisionsTable;
  const sceneIds = acts
    .flatMap((act) => act.chapters)
    .flatMap((chapter) => chapter.scenes)
    .map((scene) => scene.id);
  const newestOfScene = sql`(
    select id from scene_revisions where scene_id = ${scenesTable.id} order by created_at desc, rowid desc limit 1)`;
  // The database compares the stored texts of a whole novel much faster than this program could read them.
  const current = db
    .select({ id, sceneId, createdAt })
    .from(scenesTable)
    .innerJoin(sceneRevisionsTable, eq(id, newestOfScene))
    .where(and(isOneOf(scenesTable.id, sceneIds), sql`${contentJson} is ${scenesTable.content}`))
    .all();
  const revisionOf = new Map(current.map((revision) => [revision.sceneId, revision]));
  return sceneIds.map((sceneId) => revisionOf.get(sceneId) ?? revisionOfText(db, sceneId, origin));
}

function revisionOfText(
  db: Database,
  sceneId: string,
  origin: { novelId: string; source: NovelRevisionSource },
) {
  const json = readSceneJson(db, sceneId)!;
  // The newest revision lacks text that the writer has not accepted, or an undo has returned to an earlier one.
  const stored = revisionWithText(db, sceneId, storedContentHash(json));
  if (stored) return stored;
  const newest = newestRevision(db, sceneId);
  const revision = revisionContent(readStoredText(json));
  // The stored texts also differ if an editor has only added ids to the paragraphs.
  if (newest && textOf(db, newest.id) === revision.contentText) return newest;
  return addRevision(db, { ...origin, ...revision, sceneId });
}

function textOf(db: Database, revisionId: string): string | undefined {
  return db
    .select({ text: sceneRevisionsTable.contentText })
    .from(sceneRevisionsTable)
    .where(eq(sceneRevisionsTable.id, revisionId))
    .get()?.text;
}
