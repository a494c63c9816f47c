import type { Node } from '@tiptap/pm/model';
import { ReplaceStep } from '@tiptap/pm/transform';
import { and, eq, gt, gte, inArray, max, sql } from 'drizzle-orm';
import { editorSchemas } from '#shared/documents/editor-schema';
import { docToPlainText, type EditorDocument, plainTextToDoc } from '#shared/documents/index';
import type { MutationOptions } from '#shared/records/common';
import {
  type AppliedChange,
  SceneRevision,
  SceneRevisionCreateInput,
  type SceneRevisionSource,
} from '#shared/records/revisions';
import type { UndoDirection, UndoState } from '#shared/records/undo';
import { RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import {
  PENDING_MARK,
  readStoredText,
  revisionContent,
  storedContentHash,
  withPendingTextAccepted,
  withPendingTextOf,
} from '../storage/scene-text';
import { keptTextsTable, novelRevisionsTable, sceneRevisionsTable, scenesTable } from '../storage/schema';
import type { NovelRevisionsModel } from './novel-revisions';
import { sceneLevel } from './positions';
import { readSceneJson } from './scene-texts';
import { addRevision, newestRevision, revisionWithOtherText, revisionWithText } from './stored-revisions';
import { novelIdOf } from './structure';
import { moveToState, recordEditorStep } from './undo/editor-steps';
import { recordChange } from './undo/record-change';
import type { UndoDraft, UndoHistoryModel } from './undo/undo-log';

const log = logger.child('STORY');

interface RevisionFilter {
  sceneId?: string;
  novelId?: string;
}

interface Collaborators {
  undoLog: UndoHistoryModel;
  novelRevisions: NovelRevisionsModel;
}

type RevisionContent = ReturnType<typeof revisionContent>;
type KnownRevision = Pick<SceneRevision, 'id' | 'sceneId' | 'novelId'>;
type TextOptions = MutationOptions & Pick<UndoDraft, 'madeAt'>;
type RevisionOptions = TextOptions & Pick<UndoDraft, 'isLate'> & { applied?: AppliedChange };

/** The stored revisions of scene texts, which are also the steps in which a text is undone. */
export class SceneRevisionsModel extends RecordModel<
  SceneRevision,
  typeof sceneRevisionsTable.$inferSelect,
  RevisionFilter
> {
  /** The latest revision of a novel. Further changes of the same group replace it. */
  private lastSnapshot: { groupId: string; id: string } | undefined;
  /** The scenes with text that is in no revision yet. */
  private readonly typedTexts = new Set<string>();
  /** The revision from which the writer has continued each scene. Revisions of the novel may store later texts. */
  private readonly starts = new Map<string, string>();

  constructor(
    db: Database,
    private readonly services: Collaborators,
  ) {
    super(db, {
      table: sceneRevisionsTable,
      schema: SceneRevision,
      name: 'scene revision',
      filters: ['sceneId', 'novelId'],
      sortable: ['id', 'createdAt', 'updatedAt'],
      sort: { field: 'createdAt', order: 'DESC' },
      perPage: 50,
      maxPerPage: 200,
    });
    // The sentence that is being typed stays one step, although a model writes beside it. Only a deletion of its scene ends it.
    services.undoLog.beforeRecord = (isByChat) => this.storeTyped({ onlyDeleted: isByChat });
  }

  getMany(ids: string[]): SceneRevision[] {
    return this.fullRows(this.db, ids).map(this.read);
  }

  /** Stores a revision, or returns the current one if the text is the same. */
  create(payload: SceneRevisionCreateInput, { applied, ...options }: RevisionOptions = {}): SceneRevision {
    const input = SceneRevisionCreateInput.parse(payload);
    const undoGroupId = input.__undoGroupId ?? options.undoGroupId;
    this.typedTexts.delete(input.sceneId);
    const { revision, isNew, earlier } = this.db.transaction(() => {
      const earlier = applied ? this.reopen(input.sceneId, applied) : null;
      return { ...this.add(input, { ...options, undoGroupId }), earlier };
    });
    const continuedGroupId = earlier ? applied?.continues : undefined;
    if (isNew && revision.novelId) this.snapshotNovel(revision.novelId, undoGroupId, continuedGroupId);
    if (isNew && earlier && earlier.id !== revision.id) this.deleteReplaced(earlier);
    return revision;
  }

  private add(
    { sceneId, content, source = 'auto' }: SceneRevisionCreateInput,
    options: RevisionOptions = {},
  ): { revision: SceneRevision; isNew: boolean } {
    const document = revisionContent(content as EditorDocument | null | undefined);
    const { contentHash } = document;
    const current = this.current(sceneId);
    if (current?.contentHash === contentHash) return { revision: this.getOne(current.id)!, isNew: false };
    // The newest revision is not always the current one: a revision of the novel may have stored it, or it was undone.
    const newest = newestRevision(this.db, sceneId);
    const stored = newest?.contentHash === contentHash ? this.getOne(newest.id)! : undefined;
    const previous = current ?? revisionWithOtherText(this.db, sceneId, contentHash);
    if (stored && !previous) return { revision: stored, isNew: false };
    const before = previous && this.getOne(previous.id);
    if (before && hasSameText(before, document))
      return { revision: this.takeIds(before, document, stored), isNew: false };
    const revision = stored ?? this.insert(sceneId, document, source);
    if (previous) {
      recordChange(this.services.undoLog, options, {
        ...changeOf(revision),
        before: { revisionId: previous.id },
        after: { revisionId: revision.id, source },
        isLate: options.isLate,
        madeAt: options.madeAt,
      });
    }
    return { revision, isNew: true };
  }

  /** Takes over the paragraph ids of a text that is the same otherwise, which is no change to undo. */
  private takeIds(
    revision: SceneRevision,
    document: RevisionContent,
    withTheseIds: SceneRevision | undefined,
  ): SceneRevision {
    if (withTheseIds) {
      this.services.undoLog.updateCurrentState(textScope(revision.sceneId), { revisionId: withTheseIds.id });
      return withTheseIds;
    }
    this.db.update(sceneRevisionsTable).set(document).where(eq(sceneRevisionsTable.id, revision.id)).run();
    return { ...revision, ...document };
  }

  /**
   * Stores the text to which undo returns, and marks the previous part of the change as undone, so that the next entry
   * contains both parts. Returns the revision of the previous part, or null if there is none, or if it was undone or
   * followed by another change.
   */
  private reopen(
    sceneId: string,
    { continues: undoGroupId, textBefore }: AppliedChange,
  ): SceneRevision | null {
    const steps = undoGroupId ? this.services.undoLog.listUndoableGroupRange(undoGroupId) : [];
    const last = steps.find(({ groupId }) => groupId);
    const isAlone = steps.every(
      ({ entityId, actionType, groupId }) =>
        entityId === sceneId &&
        actionType === 'scene.content.revision' &&
        (groupId ?? undoGroupId) === undoGroupId,
    );
    const isOpen = last && isAlone;
    if (isOpen) for (const { id } of steps) this.services.undoLog.markUndone(id);
    this.add({ sceneId, content: textBefore });
    return isOpen ? this.getOne(String(last.after?.revisionId)) : null;
  }

  /** Deletes a revision that another one has replaced, unless a revision of the novel refers to it. */
  private deleteReplaced({ id, novelId, createdAt }: SceneRevision): void {
    const { novelId: novel, createdAt: revisionDate, sceneRevisionMap } = novelRevisionsTable;
    const isLater = and(eq(novel, novelId ?? ''), gte(revisionDate, createdAt));
    const named = this.db
      .select({ id: novelRevisionsTable.id })
      .from(novelRevisionsTable)
      .where(and(isLater, sql`instr(${sceneRevisionMap}, ${id})`))
      .limit(1)
      .get();
    if (!named) this.db.delete(sceneRevisionsTable).where(eq(sceneRevisionsTable.id, id)).run();
  }

  private insert(
    sceneId: string,
    document: RevisionContent,
    source: SceneRevisionSource,
    date?: string,
  ): SceneRevision {
    if (readSceneJson(this.db, sceneId) === undefined) throw new Error('Scene not found for revision');
    const novelId = novelIdOf(this.db, sceneLevel, sceneId);
    return this.read(addRevision(this.db, { ...document, sceneId, novelId, source }, date));
  }

  /**
   * Notes that the scene was typed in. `storeTyped` stores a revision when the writer pauses, leaves or changes
   * something else.
   */
  noteTyping(sceneId: string): void {
    // The scene moves to the end of the list, so that its revision is the newest and is undone first.
    this.typedTexts.delete(sceneId);
    this.typedTexts.add(sceneId);
  }

  storeTyped({ onlyDeleted = false } = {}): { success: true } {
    for (const sceneId of this.typedTexts) {
      if (onlyDeleted && this.isActive(sceneId)) continue;
      // The scene may have been deleted since, together with its novel.
      if (readSceneJson(this.db, sceneId) === undefined) this.typedTexts.delete(sceneId);
      else this.create({ sceneId, content: this.getCurrentText(sceneId) });
    }
    return { success: true };
  }

  private isActive(sceneId: string): boolean {
    const { id, state } = scenesTable;
    return this.db.select({ state }).from(scenesTable).where(eq(id, sceneId)).get()?.state === 'active';
  }

  /**
   * Stores a revision of the scene's current text, unless there is one. An empty text gets a revision only before a
   * change by a chat tool, whose undo leads back to it.
   */
  storePresent(sceneId: string, { skipUndo, source, madeAt }: TextOptions = {}): void {
    const json = readSceneJson(this.db, sceneId);
    if (json === undefined) return;
    const hash = storedContentHash(json);
    if ((this.current(sceneId) ?? newestRevision(this.db, sceneId))?.contentHash === hash) return;
    const existing = !this.typedTexts.has(sceneId) && revisionWithText(this.db, sceneId, hash);
    // After a crash between an undo or redo in the editor and its save, the history is ahead of the text.
    const moveBack = (direction: UndoDirection) =>
      existing &&
      moveToState(this.services.undoLog, changeOf(existing), { revisionId: existing.id }, direction);
    if (moveBack('redo') || moveBack('undo')) return;
    const content = readStoredText(json);
    if (source !== 'chat_tool' && !docToPlainText(content).trim()) return;
    this.create({ sceneId, content }, { skipUndo, isLate: true, madeAt });
  }

  /**
   * Accepts the texts of models that have waited since an earlier start. Called before pages read the scenes: a page
   * accepts the old text of a scene that it opens, but revisions of all others would lack it.
   */
  acceptOldTexts(): void {
    const { id, content, updatedAt } = scenesTable;
    const isWaiting = and(gt(updatedAt, this.keptAt), sql`instr(${content}, ${PENDING_MARK})`);
    const waiting = this.db.select({ id, madeAt: updatedAt }).from(scenesTable).where(isWaiting).all();
    for (const { id, madeAt } of waiting) {
      this.storePresent(id, { madeAt });
      this.storeWithPending(id, { madeAt });
    }
  }

  /** The time at which the texts were last checked for missing revisions. */
  private get keptAt(): string {
    return this.db.select({ keptAt: keptTextsTable.keptAt }).from(keptTextsTable).get()?.keptAt ?? '';
  }

  /** Keeps the current text together with the text of a model that the writer has not accepted yet. */
  storeWithPending(sceneId: string, options?: TextOptions): void {
    const content = withPendingTextAccepted(readSceneJson(this.db, sceneId) ?? null);
    if (content) this.db.update(scenesTable).set({ content }).where(eq(scenesTable.id, sceneId)).run();
    this.storePresent(sceneId, options);
  }

  /** Whether the current revision has this text, perhaps with other paragraph ids. */
  isCurrent(sceneId: string, content: EditorDocument | null): boolean {
    const current = this.current(sceneId);
    return current !== undefined && hasSameText(this.getOne(current.id)!, revisionContent(content));
  }

  /** Replaces the current revision after the editor has reached its text, but with other paragraph ids. */
  replaceCurrent(sceneId: string, content: EditorDocument | null): void {
    const document = revisionContent(content);
    const current = this.current(sceneId);
    if (!current || current.contentHash === document.contentHash) return;
    const { id } = this.storeUnlisted(sceneId, content);
    this.services.undoLog.updateCurrentState(textScope(sceneId), { revisionId: id });
  }

  /** Makes words a part of the last step. What the writer has undone after that step is redone in the longer text. */
  extendCurrent(sceneId: string, content: EditorDocument | null): void {
    const { done, undone } = this.services.undoLog.listAround(textScope(sceneId));
    const [last] = done;
    if (!last) return;
    const read = (state: UndoState) => readText(this.getOne(String(state?.revisionId))?.contentJson);
    let known = read(last.after);
    let text = readText(content);
    let before = { revisionId: this.storeUnlisted(sceneId, content).id };
    this.services.undoLog.update(last.id, { afterJson: { ...last.after, ...before } });
    for (const { id, after } of undone) {
      const typed = read(after);
      // A merge would compare words, and could take one for another that is the same.
      const addition = changeBetween(known, text).map(changeBetween(known, typed).getMap());
      text = addition?.apply(typed).doc ?? typed;
      known = typed;
      const { id: revisionId } = this.storeUnlisted(sceneId, text.toJSON() as EditorDocument);
      this.services.undoLog.update(id, { beforeJson: before, afterJson: { ...after, revisionId } });
      before = { revisionId };
    }
  }

  getCurrentText(sceneId: string): EditorDocument | null {
    return readStoredText(readSceneJson(this.db, sceneId) ?? null);
  }

  /**
   * The JSON of a revision, with text of a model in the present scene that the writer has not accepted yet. Undefined if
   * the revision no longer exists.
   */
  readForScene(sceneId: string, revisionId: string): string | null | undefined {
    const { id, contentJson } = sceneRevisionsTable;
    const revision = this.db
      .select({ json: sql<string | null>`CAST(${contentJson} AS TEXT)` })
      .from(sceneRevisionsTable)
      .where(eq(id, revisionId))
      .get();
    return revision && withPendingTextOf(readSceneJson(this.db, sceneId) ?? null, revision.json);
  }

  /**
   * Notes the text that the writer is about to continue, so that the first words can be undone. An empty one gets a revision
   * as old as the scene.
   */
  noteStart({ id, updatedAt }: { id: string; updatedAt: string }): void {
    const start = newestRevision(this.db, id) ?? this.insert(id, revisionContent(null), 'auto', updatedAt);
    this.starts.set(id, start.id);
  }

  /** Stores revisions of all texts that a crash has left without one. Scenes checked before are skipped. */
  storeMissing(): void {
    const { sceneId, createdAt } = sceneRevisionsTable;
    const lastRevision = this.db
      .select({ createdAt: max(createdAt) })
      .from(sceneRevisionsTable)
      .where(eq(sceneId, scenesTable.id));
    const { id, updatedAt } = scenesTable;
    const written = this.db
      .select({ id, madeAt: updatedAt })
      .from(scenesTable)
      .where(and(gt(updatedAt, this.keptAt), gt(updatedAt, lastRevision)))
      .orderBy(updatedAt)
      .all();
    const keptAt = new Date().toISOString();
    for (const { id, madeAt } of written) this.storePresent(id, { madeAt });
    this.db
      .insert(keptTextsTable)
      .values({ id: 1, keptAt })
      .onConflictDoUpdate({ target: keptTextsTable.id, set: { keptAt } })
      .run();
  }

  /** Stores a revision of a text that the writer has reached by undo or redo in the editor. */
  storeEditorStep(sceneId: string, content: EditorDocument | null, direction: UndoDirection): void {
    const document = revisionContent(content);
    const current = this.current(sceneId) ?? newestRevision(this.db, sceneId);
    if (!current || hasSameText(this.getOne(current.id)!, document)) return;
    const revision = this.findInHistory(sceneId, document, direction) ?? this.storeUnlisted(sceneId, content);
    const states = { before: { revisionId: current.id }, after: { revisionId: revision.id } };
    recordEditorStep(this.services.undoLog, { ...changeOf(revision), ...states }, direction);
  }

  /** The nearest revision to which undo or redo leads that has the given text. Others can have the same text too. */
  private findInHistory(
    sceneId: string,
    document: RevisionContent,
    direction: UndoDirection,
  ): SceneRevision | undefined {
    const { done, undone } = this.services.undoLog.listAround(textScope(sceneId));
    const states = direction === 'undo' ? done.map(({ before }) => before) : undone.map(({ after }) => after);
    const ids = states.map((state) => String(state?.revisionId));
    const { id, contentText } = sceneRevisionsTable;
    const hasSameWords = and(inArray(id, ids), eq(contentText, document.contentText));
    const alike = this.db.select({ id }).from(sceneRevisionsTable).where(hasSameWords).all();
    return ids
      .filter((each) => alike.some((revision) => revision.id === each))
      .map((each) => this.getOne(each)!)
      .find((revision) => hasSameText(revision, document));
  }

  /** Stores a revision without adding it to the undo history. */
  storeUnlisted(sceneId: string, content: EditorDocument | null): KnownRevision {
    const document = revisionContent(content);
    return revisionWithText(this.db, sceneId, document.contentHash) ?? this.insert(sceneId, document, 'auto');
  }

  /** The current revision, according to the undo history, or the one before the first words that it will contain. */
  private current(sceneId: string): { id: string; contentHash: string } | undefined {
    const { done, undone } = this.services.undoLog.getAdjacent(textScope(sceneId));
    const revisionId = (done?.after ?? undone?.before)?.revisionId ?? this.starts.get(sceneId);
    return typeof revisionId === 'string' ? this.revisionWithId(revisionId) : undefined;
  }

  private revisionWithId(revisionId: string) {
    const { id, contentHash } = sceneRevisionsTable;
    return this.db.select({ id, contentHash }).from(sceneRevisionsTable).where(eq(id, revisionId)).get();
  }

  private snapshotNovel(novelId: string, groupId?: string | null, continuedGroupId = groupId): void {
    const { lastSnapshot } = this;
    const isSameChange = lastSnapshot && [groupId, continuedGroupId].includes(lastSnapshot.groupId);
    const replacedId = isSameChange ? lastSnapshot.id : undefined;
    try {
      const { id } = this.services.novelRevisions.createAuto({ novelId, source: 'auto' }, replacedId);
      // A revision of typed text, which has no group, may come between two changes of a group.
      if (groupId) this.lastSnapshot = { groupId, id };
    } catch (error) {
      log.error('Failed to create automatic novel snapshot', error);
    }
  }
}

/** The scope of a scene's text in the undo history. */
export const textScope = (sceneId: string) =>
  ({ entityType: 'scene', entityId: sceneId, actionType: 'scene.content.revision' }) as const;

const readText = (content: unknown): Node => editorSchemas.scene.nodeFromJSON(content ?? plainTextToDoc(''));

/** The step from one text to another, from the first difference to the last. */
function changeBetween(one: Node, other: Node): ReplaceStep {
  const start = one.content.findDiffStart(other.content) ?? one.content.size;
  const { a, b } = one.content.findDiffEnd(other.content) ?? { a: start, b: start };
  // The same letters can be found from both sides, as in "so so".
  const overlap = Math.max(0, start - Math.min(a, b));
  return new ReplaceStep(start, a + overlap, other.slice(start, b + overlap));
}

type RevisionText = Pick<SceneRevision, 'contentHash' | 'contentText' | 'contentJson'>;

/** Whether two texts are the same but for the ids that an editor gives to the blocks. Adding those is no undo step. */
export function hasSameText(one: RevisionText, other: RevisionText): boolean {
  const withoutIds = ({ contentJson }: RevisionText) =>
    JSON.stringify(readText(contentJson), (name, value) => (name === 'id' ? undefined : value));
  if (one.contentHash === other.contentHash) return true;
  try {
    return one.contentText === other.contentText && withoutIds(one) === withoutIds(other);
  } catch {
    // The schema refuses damaged texts.
    return false;
  }
}

const changeOf = ({ sceneId, novelId }: KnownRevision) => ({ ...textScope(sceneId), novelId });
