import { and, eq, inArray, sql } from 'drizzle-orm';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { ListParams, ListResult, MutationOptions } from '#shared/records/common';
import { SceneRevision, SceneRevisionCreateInput } from '#shared/records/revisions';
import { dateAfter } from '../records/dates';
import { type ListRules, listPage, readRow } from '../records/listing';
import { recordChange } from '../records/recording';
import type { UndoHistoryModel } from '../records/undo-log';
import type { Database } from '../storage/database';
import { revisionContent, storedContentHash } from '../storage/scene-text';
import { generateUniqueString, sceneRevisionsTable, scenesTable } from '../storage/schema';
import type { NovelRevisionsModel } from './novel-revisions';
import { newestSceneRevision } from './scene-revision-rows';
import { novelIdOfChapter } from './structure';

const { id, createdAt, updatedAt } = sceneRevisionsTable;
const listRules: ListRules = {
  sortable: { id, createdAt, updatedAt },
  sort: { field: 'createdAt', order: 'DESC' },
  perPage: 50,
  maxPerPage: 200,
};

/** Snapshots of a scene's text. They are also the steps in which the text is undone. */
export class SceneRevisionsModel {
  constructor(
    private readonly db: Database,
    private readonly undoHistory?: UndoHistoryModel,
    private readonly novelRevisions?: NovelRevisionsModel,
  ) {}

  list(params: ListParams<{ sceneId?: string; novelId?: string }> = {}): ListResult<SceneRevision> {
    const { sceneId, novelId } = params.filter ?? {};
    const wanted = and(
      sceneId ? eq(sceneRevisionsTable.sceneId, sceneId) : undefined,
      novelId ? eq(sceneRevisionsTable.novelId, novelId) : undefined,
    );
    return listPage(this.db, sceneRevisionsTable, listRules, params, wanted, (page) =>
      this.db.query.sceneRevisionsTable.findMany(page).sync().map(toRevision),
    );
  }

  getOne(id: string): SceneRevision | null {
    return this.getMany([id])[0] ?? null;
  }

  getMany(ids: string[]): SceneRevision[] {
    if (ids.length === 0) return [];
    const rows = this.db.select().from(sceneRevisionsTable).where(inArray(sceneRevisionsTable.id, ids)).all();
    return rows.map(toRevision);
  }

  /** Answers the present revision when the text is the same. */
  create(payload: SceneRevisionCreateInput, options: MutationOptions = {}): SceneRevision {
    const { sceneId, content, source = 'auto', __undoGroupId } = SceneRevisionCreateInput.parse(payload);
    const document = revisionContent(content as EditorDocument | null | undefined);
    const { revision, isNew } = this.db.transaction((tx) => {
      const scene = tx
        .select({ chapterId: scenesTable.chapterId })
        .from(scenesTable)
        .where(eq(scenesTable.id, sceneId))
        .get();
      if (!scene) throw new Error('Scene not found for revision');

      const current = this.current(sceneId);
      const newest = newestSceneRevision(tx).get({ sceneId });
      const same = [current, newest].find((known) => known?.contentHash === document.contentHash);
      if (same) return { revision: this.getOne(same.id)!, isNew: false };

      const now = dateAfter(newest);
      const novelId = novelIdOfChapter(tx, scene.chapterId);
      const times = { createdAt: now, updatedAt: now };
      const row = { id: generateUniqueString(), ...document, sceneId, novelId, source, ...times };
      tx.insert(sceneRevisionsTable).values(row).run();
      const previous = current ?? newest;
      if (previous) {
        recordChange(this.undoHistory, tx, options, {
          entityType: 'scene',
          entityId: sceneId,
          novelId,
          actionType: 'scene.content.revision',
          before: { revisionId: previous.id },
          after: { revisionId: row.id, source },
          groupId: __undoGroupId ?? options.undoGroupId,
        });
      }
      return { revision: toRevision(row), isNew: true };
    });
    if (isNew && revision.novelId) this.snapshotNovel(revision.novelId);
    return revision;
  }

  /**
   * Makes a version of the text that stands in a scene, unless one holds it already. An empty text is one only where an
   * undo has to lead back to it.
   */
  keepPresent(sceneId: string, { skipUndo, source }: MutationOptions = {}): void {
    const stored = this.db
      .select({ json: sql<string | null>`CAST(${scenesTable.content} AS TEXT)` })
      .from(scenesTable)
      .where(eq(scenesTable.id, sceneId))
      .get();
    if (!stored || this.isHeld(sceneId, storedContentHash(stored.json))) return;
    const content: EditorDocument | null = JSON.parse(stored.json ?? 'null');
    if (source !== 'chat_tool' && !docToPlainText(content).trim()) return;
    this.create({ sceneId, content }, { skipUndo });
  }

  private isHeld(sceneId: string, hash: string): boolean {
    return [this.current(sceneId), newestSceneRevision(this.db).get({ sceneId })].some(
      (revision) => revision?.contentHash === hash,
    );
  }

  /** The revision that holds what the writer sees: undo and redo of the text move it. */
  private current(sceneId: string): { id: string; contentHash: string } | undefined {
    const steps = this.undoHistory?.getTextSteps(sceneId);
    const revisionId = (steps?.standing?.after ?? steps?.undone?.before)?.revisionId;
    if (typeof revisionId !== 'string') return undefined;
    const { id, contentHash } = sceneRevisionsTable;
    return this.db.select({ id, contentHash }).from(sceneRevisionsTable).where(eq(id, revisionId)).get();
  }

  private snapshotNovel(novelId: string): void {
    try {
      this.novelRevisions?.createAuto({ novelId, source: 'auto' });
    } catch (error) {
      console.error('Failed to create automatic novel snapshot', error);
    }
  }
}

function toRevision(row: typeof sceneRevisionsTable.$inferSelect): SceneRevision {
  return readRow(SceneRevision, 'scene revision', row);
}
