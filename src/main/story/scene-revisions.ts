import { and, desc, eq, gt, gte, inArray, max, ne, sql } from 'drizzle-orm';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { ListParams, ListResult, MutationOptions } from '#shared/records/common';
import { SceneRevision, SceneRevisionCreateInput, type SceneRevisionSource } from '#shared/records/revisions';
import { dateOfChange } from '../records/dates';
import { type ListRules, listPage, readRow } from '../records/listing';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import {
  readStoredText,
  revisionContent,
  storedContentHash,
  withPendingTextAccepted,
} from '../storage/scene-text';
import {
  generateUniqueString,
  keptTextsTable,
  novelRevisionsTable,
  sceneRevisionsTable,
  scenesTable,
} from '../storage/schema';
import type { NovelRevisionsModel } from './novel-revisions';
import { newestSceneRevision } from './scene-revision-rows';
import { novelIdOfChapter } from './structure';
import { recordChange } from './undo/record-change';
import type { UndoDraft, UndoHistoryModel } from './undo/undo-log';

const log = logger.child('STORY');

const { id, createdAt, updatedAt } = sceneRevisionsTable;
const listRules: ListRules = {
  sortable: { id, createdAt, updatedAt },
  sort: { field: 'createdAt', order: 'DESC' },
  perPage: 50,
  maxPerPage: 200,
};

interface Collaborators {
  undoLog: UndoHistoryModel;
  novelRevisions: NovelRevisionsModel;
}

type VersionOptions = MutationOptions & Pick<UndoDraft, 'isLate'>;

/** Snapshots of a scene's text. They are also the steps in which the text is undone. */
export class SceneRevisionsModel {
  /** Changes of one group are one step, and leave one snapshot of the novel. */
  private lastSnapshot: { groupId: string; id: string } | undefined;
  /** Scenes in which somebody types, and whose text is in no version yet. */
  private readonly typed = new Set<string>();

  constructor(
    private readonly db: Database,
    private readonly desk: Collaborators,
  ) {
    desk.undoLog.keepTyped = () => this.keepTyped();
  }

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
  create(payload: SceneRevisionCreateInput, options: VersionOptions = {}): SceneRevision {
    const { __continues: continued, ...input } = SceneRevisionCreateInput.parse(payload);
    const groupId = input.__undoGroupId ?? options.undoGroupId;
    this.typed.delete(input.sceneId);
    const { revision, isNew, earlier } = this.db.transaction(() => {
      const earlier = continued && this.takeUp(input.sceneId, continued);
      return { ...this.add(input, groupId, options), earlier };
    });
    const continuedId = earlier ? continued?.undoGroupId : undefined;
    if (isNew && revision.novelId) this.snapshotNovel(revision.novelId, groupId, continuedId);
    if (isNew && earlier && earlier.id !== revision.id) this.forget(earlier);
    return revision;
  }

  private add(
    { sceneId, content, source = 'auto' }: SceneRevisionCreateInput,
    groupId: string | null | undefined,
    options: VersionOptions,
  ): { revision: SceneRevision; isNew: boolean } {
    const document = revisionContent(content as EditorDocument | null | undefined);
    return this.db.transaction((tx) => {
      const current = this.current(sceneId);
      const newest = newestSceneRevision(tx).get({ sceneId });
      const same = [current, newest].find((known) => known?.contentHash === document.contentHash);
      const previous = current ?? (same ? this.newestBeside(sceneId, same.contentHash) : newest);
      // A snapshot of the novel may have stored the text without making a step of it, and a step to it may be undone.
      if (same && (!previous || current === same)) return { revision: this.getOne(same.id)!, isNew: false };

      const revision = same ? this.getOne(same.id)! : this.insert(sceneId, document, source);
      if (previous) {
        recordChange(this.desk.undoLog, tx, options, {
          ...changeOf(revision),
          before: { revisionId: previous.id },
          after: { revisionId: revision.id, source },
          groupId,
          isLate: options.isLate,
        });
      }
      return { revision, isNew: true };
    });
  }

  /**
   * Takes back the step of a change of which another part has come, and what was typed since: the next step has it all,
   * and begins at the text as it would be without any part. Answers the version that the step led to. Where it was undone,
   * or something else done after it, the parts stay steps of their own.
   */
  private takeUp(
    sceneId: string,
    { undoGroupId, textBefore }: NonNullable<SceneRevisionCreateInput['__continues']>,
  ): SceneRevision | null {
    const steps = this.desk.undoLog.listUndoableGroupRange(undoGroupId);
    const last = steps.find(({ groupId }) => groupId);
    const isAlone = steps.every(
      ({ entityId, actionType, groupId }) =>
        entityId === sceneId &&
        actionType === 'scene.content.revision' &&
        (groupId ?? undoGroupId) === undoGroupId,
    );
    const isOpen = last && isAlone;
    for (const { id } of isOpen ? steps : []) this.desk.undoLog.markUndone(id);
    this.add({ sceneId, content: textBefore }, null, {});
    return isOpen ? this.getOne(String(last.after?.revisionId)) : null;
  }

  /** Another version has taken the place of this one. It stays where the novel's history leads to it. */
  private forget({ id, novelId, createdAt }: SceneRevision): void {
    const { novelId: novel, createdAt: taken, sceneRevisionMap } = novelRevisionsTable;
    const isLater = and(eq(novel, novelId ?? ''), gte(taken, createdAt));
    const named = this.db
      .select({ id: novelRevisionsTable.id })
      .from(novelRevisionsTable)
      .where(and(isLater, sql`instr(${sceneRevisionMap}, ${id})`))
      .limit(1)
      .get();
    if (!named) this.db.delete(sceneRevisionsTable).where(eq(sceneRevisionsTable.id, id)).run();
  }

  /** The last version with another text than this. */
  private newestBeside(sceneId: string, hash: string) {
    const { id, sceneId: scene, contentHash, createdAt } = sceneRevisionsTable;
    return this.db
      .select({ id, contentHash })
      .from(sceneRevisionsTable)
      .where(and(eq(scene, sceneId), ne(contentHash, hash)))
      .orderBy(desc(createdAt), desc(sql`rowid`))
      .limit(1)
      .get();
  }

  /** Two versions may come within one millisecond, and are listed by their dates. */
  private nextDate(sceneId: string): string {
    const newest = newestSceneRevision(this.db).get({ sceneId });
    return newest ? dateOfChange({ updatedAt: newest.createdAt }) : new Date().toISOString();
  }

  private insert(
    sceneId: string,
    document: ReturnType<typeof revisionContent>,
    source: SceneRevisionSource,
    now = this.nextDate(sceneId),
  ): SceneRevision {
    const scene = this.db
      .select({ chapterId: scenesTable.chapterId })
      .from(scenesTable)
      .where(eq(scenesTable.id, sceneId))
      .get();
    if (!scene) throw new Error('Scene not found for revision');
    const novelId = novelIdOfChapter(this.db, scene.chapterId);
    const times = { createdAt: now, updatedAt: now };
    const row = { id: generateUniqueString(), ...document, sceneId, novelId, source, ...times };
    this.db.insert(sceneRevisionsTable).values(row).run();
    return toRevision(row);
  }

  /** Its writer goes on in a scene: the version comes when they pause, leave it, or do something else in the story. */
  expectVersion(sceneId: string): void {
    this.typed.delete(sceneId);
    this.typed.add(sceneId);
  }

  keepTyped(): { success: true } {
    for (const sceneId of this.typed) this.create({ sceneId, content: this.getPresent(sceneId) });
    return { success: true };
  }

  /**
   * Makes a version of the text that stands in a scene, unless one holds it already. An empty text is one only where an
   * undo has to lead back to it.
   */
  keepPresent(sceneId: string, { skipUndo, source }: MutationOptions = {}): void {
    const stored = this.readStored(sceneId);
    if (!stored) return;
    const hash = storedContentHash(stored.json);
    if ((this.current(sceneId) ?? newestSceneRevision(this.db).get({ sceneId }))?.contentHash === hash)
      return;
    const known = this.find(sceneId, hash);
    // A power cut may have come between a step and the save that follows it.
    if (known && this.desk.undoLog.moveTo(changeOf(known), { revisionId: known.id })) return;
    const content = readStoredText(stored.json);
    if (source !== 'chat_tool' && !docToPlainText(content).trim()) return;
    this.create({ sceneId, content }, { skipUndo, isLate: true });
  }

  /** Before somebody else changes a scene: what waits there for its writer's decision is part of the text that they know. */
  keepWhole(sceneId: string, options: MutationOptions): void {
    const content = withPendingTextAccepted(this.readStored(sceneId)?.json ?? null);
    if (content) this.db.update(scenesTable).set({ content }).where(eq(scenesTable.id, sceneId)).run();
    this.keepPresent(sceneId, options);
  }

  /** The version with the text that stands in a scene, where it is another text than that of the version named. */
  getOther(sceneId: string, than: unknown): SceneRevision | undefined {
    const { id, contentHash } = sceneRevisionsTable;
    const named = this.db
      .select({ contentHash })
      .from(sceneRevisionsTable)
      .where(eq(id, String(than)))
      .get();
    const stored = this.readStored(sceneId);
    const hash = stored && storedContentHash(stored.json);
    return hash && hash !== named?.contentHash ? this.find(sceneId, hash) : undefined;
  }

  /** The writer's editor has come to the present version, but writes its text with other ids: the history leads to that. */
  keepArrival(sceneId: string, content: EditorDocument | null): void {
    const document = revisionContent(content);
    const current = this.current(sceneId);
    if (!current || current.contentHash === document.contentHash) return;
    const { id } = this.keep(sceneId, content);
    this.desk.undoLog.renamePresent(stepOf(sceneId), { revisionId: id });
  }

  /** Whether a version holds the text that stands in a scene. */
  hasPresent(sceneId: string): boolean {
    const stored = this.readStored(sceneId);
    return stored !== undefined && this.find(sceneId, storedContentHash(stored.json)) !== undefined;
  }

  /** The text that stands in a scene. */
  getPresent(sceneId: string): EditorDocument | null {
    return readStoredText(this.readStored(sceneId)?.json ?? null);
  }

  private readStored(sceneId: string) {
    return this.db
      .select({ json: sql<string | null>`CAST(${scenesTable.content} AS TEXT)` })
      .from(scenesTable)
      .where(eq(scenesTable.id, sceneId))
      .get();
  }

  /** The first words of a scene are a step too: it leads from an empty text, as old as the scene. */
  keepStart({ id, updatedAt }: { id: string; updatedAt: string }): void {
    if (newestSceneRevision(this.db).get({ sceneId: id })) return;
    this.insert(id, revisionContent(null), 'auto', updatedAt);
  }

  /** Whatever a power cut has left in no version. What was looked through before is not read again. */
  keepAllPresent(): void {
    const { sceneId, createdAt } = sceneRevisionsTable;
    const looked = this.db.select({ keptAt: keptTextsTable.keptAt }).from(keptTextsTable).get();
    const lastVersion = this.db
      .select({ createdAt: max(createdAt) })
      .from(sceneRevisionsTable)
      .where(eq(sceneId, scenesTable.id));
    const { id, updatedAt } = scenesTable;
    const written = this.db
      .select({ id })
      .from(scenesTable)
      .where(and(gt(updatedAt, looked?.keptAt ?? ''), gt(updatedAt, lastVersion)))
      .orderBy(updatedAt)
      .all();
    const keptAt = new Date().toISOString();
    for (const { id } of written) this.keepPresent(id);
    this.db
      .insert(keptTextsTable)
      .values({ id: 1, keptAt })
      .onConflictDoUpdate({ target: keptTextsTable.id, set: { keptAt } })
      .run();
  }

  /** The writer has come to this text through the editor's own history. */
  keepStep(sceneId: string, content: EditorDocument | null, direction: 'undo' | 'redo'): void {
    const document = revisionContent(content);
    const current = this.current(sceneId) ?? newestSceneRevision(this.db).get({ sceneId });
    if (!current || current.contentHash === document.contentHash) return;
    const revision = this.keep(sceneId, content);
    const states = { before: { revisionId: current.id }, after: { revisionId: revision.id } };
    this.desk.undoLog.recordEditorStep({ ...changeOf(revision), ...states }, direction);
  }

  /** A version of a text that makes no step of it. */
  keep(sceneId: string, content: EditorDocument | null): SceneRevision {
    const document = revisionContent(content);
    return this.find(sceneId, document.contentHash) ?? this.insert(sceneId, document, 'auto');
  }

  private find(sceneId: string, hash: string): SceneRevision | undefined {
    const { sceneId: scene, contentHash, createdAt } = sceneRevisionsTable;
    const isIt = and(eq(scene, sceneId), eq(contentHash, hash));
    const found = this.db
      .select()
      .from(sceneRevisionsTable)
      .where(isIt)
      .orderBy(desc(createdAt), desc(sql`rowid`))
      .limit(1)
      .get();
    return found && toRevision(found);
  }

  /** The revision that holds what the writer sees: undo and redo of the text move it. */
  private current(sceneId: string): { id: string; contentHash: string } | undefined {
    const steps = this.desk.undoLog.getNeighbours(stepOf(sceneId));
    const revisionId = (steps?.standing?.after ?? steps?.undone?.before)?.revisionId;
    if (typeof revisionId !== 'string') return undefined;
    const { id, contentHash } = sceneRevisionsTable;
    return this.db.select({ id, contentHash }).from(sceneRevisionsTable).where(eq(id, revisionId)).get();
  }

  private snapshotNovel(novelId: string, groupId?: string | null, continuedId = groupId): void {
    const { lastSnapshot } = this;
    const isSameChange = lastSnapshot && [groupId, continuedId].includes(lastSnapshot.groupId);
    const earlier = isSameChange ? lastSnapshot.id : undefined;
    try {
      const { id } = this.desk.novelRevisions.createAuto({ novelId, source: 'auto' }, earlier);
      // The writer may pause between two changes of a group, and what they typed leaves a snapshot too.
      if (groupId) this.lastSnapshot = { groupId, id };
    } catch (error) {
      log.error('Failed to create automatic novel snapshot', error);
    }
  }
}

/** The action under which the steps of a scene's text stand in the history. */
export const stepOf = (sceneId: string) =>
  ({ entityType: 'scene', entityId: sceneId, actionType: 'scene.content.revision' }) as const;

const changeOf = ({ sceneId, novelId }: SceneRevision) => ({ ...stepOf(sceneId), novelId });

function toRevision(row: typeof sceneRevisionsTable.$inferSelect): SceneRevision {
  return readRow(SceneRevision, 'scene revision', row);
}
