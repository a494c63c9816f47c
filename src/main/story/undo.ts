import { eq } from 'drizzle-orm';
import type { EditorDocument } from '#shared/documents/index';
import type {
  ChangedThing,
  SceneRevisionSyncRequest,
  UndoActionType,
  UndoHistoryEntry,
  UndoHistoryListParams,
  UndoRedoRequest,
} from '#shared/records/undo';
import { dateOfChange } from '../records/dates';
import { idOf, invert, join, partOf, type RowChange } from '../records/row-changes';
import type { Step } from '../records/step-rows';
import type { UndoHistoryModel } from '../records/undo-log';
import type { Database } from '../storage/database';
import { notesTable } from '../storage/schema';
import { follow, writeTogether } from '../turns';
import type { EditorSteps } from './editor-steps';
import { settleStructure } from './restored-places';
import { type Followers, followRestored } from './restored-texts';
import { RowRestorer } from './row-restorer';
import type { SceneRevisionsModel } from './scene-revisions';
import type { ScenesModel } from './scenes';
import { containersOf } from './structure';
import { keepToStructureMode } from './structure-mode';

type Direction = 'undo' | 'redo';

interface Collaborators extends Followers {
  undoLog: UndoHistoryModel;
  scenesModel: ScenesModel;
  sceneRevisionsModel: SceneRevisionsModel;
  editorSteps: EditorSteps;
}

/**
 * Takes changes back and makes them again. A step knows which rows it has changed, and they get back what stood there.
 * What belongs together is undone in one transaction: whole or not at all.
 */
export class UndoHistoryService {
  private readonly undoLog: UndoHistoryModel;
  private readonly restorer: RowRestorer;
  /** A power cut may have kept the last texts from becoming steps. */
  private isWhole = false;

  constructor(
    private readonly db: Database,
    private readonly services: Collaborators,
  ) {
    this.undoLog = services.undoLog;
    this.restorer = new RowRestorer(db);
  }

  list(params: UndoHistoryListParams = {}): UndoHistoryEntry[] {
    if (!this.isWhole) this.services.sceneRevisionsModel.keepAllPresent();
    this.isWhole = true;
    return this.undoLog.listWithLabels(params);
  }

  listGroup(groupId: string): ChangedThing[] {
    return this.undoLog.listGroup(groupId);
  }

  /** Answers the entry that was undone, the one asked for or the latest, after everything that belongs to it. */
  async undo(request: UndoRedoRequest = {}): Promise<UndoHistoryEntry | null> {
    const { id, novelId, isOneStep = !id } = request;
    const asked = id ? this.undoLog.getById(id) : this.undoLog.getLatestUndoable(novelId);
    if (!asked || asked.undoneAt) return null;
    // The page may not know yet what has come on top.
    const latest = isOneStep ? (this.rangeOf(asked)[0] ?? asked) : asked;
    this.keepTexts(latest.groupId ? this.rangeOf(latest) : [latest]);
    if (isOneStep && latest.groupId) this.undoLog.joinWhatIsOnTop(latest.groupId);
    const entry = isOneStep && !latest.groupId ? (this.rangeOf(latest)[0] ?? latest) : latest;
    const range = this.rangeOf(entry);
    await this.write('undo', isOneStep ? range : this.withDeletions(range));
    return this.undoLog.getById(entry.id);
  }

  async redo({ id, novelId, isOneStep = !id }: UndoRedoRequest = {}): Promise<UndoHistoryEntry | null> {
    const asked = id ? this.undoLog.getById(id) : this.undoLog.getLatestRedoable(novelId);
    if (!asked?.undoneAt || asked.invalidatedAt) return null;
    // As many redos as undos lead back, and none of them further than that.
    if (id && isOneStep && this.undoLog.isOvertaken(asked)) return null;
    this.keepTexts(asked.groupId ? this.undoLog.listRedoableGroupRange(asked.groupId) : [asked]);
    // What was written since has no version before this one.
    const entry = this.undoLog.getById(asked.id);
    if (!entry?.undoneAt || entry.invalidatedAt) return null;
    if (entry.groupId && this.undoLog.hasInvalidatedGroupRedo(entry.groupId)) {
      this.undoLog.invalidateRedoGroup(entry.groupId);
      return null;
    }
    const alone = isOneStep ? [entry] : this.undoLog.listRedoableScopeRange(entry);
    const range = entry.groupId ? this.undoLog.listRedoableGroupRange(entry.groupId) : alone;
    await this.write('redo', range);
    return this.undoLog.getById(entry.id);
  }

  /** What goes back with an entry. */
  private rangeOf(entry: UndoHistoryEntry): UndoHistoryEntry[] {
    return entry.groupId
      ? this.undoLog.listUndoableGroupRange(entry.groupId)
      : this.undoLog.listUndoableScopeRange(entry);
  }

  /** Who picks an old step of something that was deleted since wants it back, with what it lies in. */
  private withDeletions(range: UndoHistoryEntry[]): UndoHistoryEntry[] {
    const steps = new Map(range.map((entry) => [entry.id, entry]));
    for (const entry of range.filter(({ actionType }) => !/create$|order$/.test(actionType)))
      for (const { entityType, entityId } of [entry, ...containersOf(this.db, entry)]) {
        const action = `${entityType.replaceAll('_', '.')}.delete` as UndoActionType;
        const deletion = this.undoLog.getLatestForEntityAction(entityType, entityId, action);
        if (deletion && !deletion.undoneAt) steps.set(deletion.id, deletion);
      }
    return [...steps.values()];
  }

  /** What was typed since the last version of a scene becomes one, and a step, before its text makes way. */
  private keepTexts(entries: UndoHistoryEntry[]): void {
    const steps = entries.filter(({ actionType }) => actionType === 'scene.content.revision');
    for (const sceneId of new Set(steps.map(({ entityId }) => entityId))) {
      this.services.sceneRevisionsModel.keepPresent(sceneId);
    }
  }

  private async write(direction: Direction, entries: UndoHistoryEntry[]): Promise<void> {
    for (const entry of entries) this.requireKnown(direction, entry);
    await writeTogether(this.db, () => {
      for (const entry of entries) this.writeText(direction, entry);
      const { rows } = this.undoLog;
      const all = rows.line(entries.map(({ id }) => id));
      const isGroup = entries[0]!.groupId && entries.every(({ groupId }) => groupId === entries[0]!.groupId);
      const line = isGroup && all.every(({ isAsked }) => isAsked) ? rows.gather(all) : all;
      const written = direction === 'undo' ? this.takeBack(line) : this.makeAgain(line, entries);
      for (const { id } of entries) {
        if (direction === 'undo') this.undoLog.markUndone(id);
        else this.undoLog.markRedone(id);
      }
      return followRestored(this.db, this.services, join(written));
    });
  }

  /**
   * The history is one line. What stands on the steps makes way for them and is made again after them, so that it can still
   * be undone exactly.
   */
  private takeBack(line: Step[]): RowChange[] {
    const back = line.toReversed().flatMap((step) => this.restore('undo', step));
    const above = line.filter(({ isAsked }) => !isAsked);
    return [...back, ...above.flatMap((step) => this.restore('redo', step))];
  }

  /**
   * What stood on the steps when they were undone comes back with them. What was done since stays: the steps are made again on
   * top of it, and are the latest then.
   */
  private makeAgain(line: Step[], entries: UndoHistoryEntry[]): RowChange[] {
    const undoneAt = entries[0]!.undoneAt!;
    const own = line.filter(({ isAsked, createdAt }) => isAsked || createdAt < undoneAt);
    const above = own.filter(({ isAsked }) => !isAsked);
    const isOvertaken = own.length < line.length;
    if (isOvertaken) for (const { id } of [...entries, ...above]) this.undoLog.moveToTop(id);
    const back = above.toReversed().flatMap((step) => this.restore('undo', step));
    return [...back, ...own.flatMap((step) => this.restore('redo', step, isOvertaken))];
  }

  /**
   * Answers what was written. The step is from then on what this has really changed; what has found no place waits until the
   * step is made again.
   */
  private restore(direction: Direction, { id, novelId }: Step, isOnOthers = false): RowChange[] {
    const { rows } = this.undoLog;
    const known = rows.of(id);
    const isUndo = direction === 'undo';
    this.restorer.write(isUndo ? invert(known.filter(({ stands }) => stands)) : known, !isUndo);
    if (novelId && isOnOthers && known.some(({ table }) => table === 'novels'))
      keepToStructureMode(this.db, novelId);
    if (novelId && known.some((change) => partOf(change) === 'structure'))
      settleStructure(this.db, this.services.visibility, novelId);
    const written = rows.take();
    const standing = isUndo ? invert(written) : written;
    const renewed = new Set(standing.map(idOf));
    const waiting = known.filter((change) => !renewed.has(idOf(change)));
    rows.set(id, [...standing, ...waiting.map((change) => ({ ...change, stands: false }))]);
    return written;
  }

  /** An older version of the program did not keep the rows behind its steps. */
  private requireKnown(direction: Direction, { id, actionType }: UndoHistoryEntry): void {
    if (actionType !== 'scene.content.revision' && !this.undoLog.rows.has(id))
      throw new Error(`Unsupported ${direction} action: ${actionType}`);
  }

  /** Documents are kept beside the rows: those of scenes as versions, those of notes in the history itself. */
  private writeText(
    direction: Direction,
    { actionType, entityId: id, before, after }: UndoHistoryEntry,
  ): void {
    const state = direction === 'undo' ? before : after;
    const { scenesModel, sceneRevisionsModel, mentions, entitySearchIndex } = this.services;
    if (actionType === 'scene.content.revision') {
      const revision = sceneRevisionsModel.getOne(String(state?.revisionId));
      const content = revision?.contentJson ?? null;
      if (revision) scenesModel.update(id, { content }, { skipUndo: true, source: direction });
    }
    if (actionType === 'note.content') {
      const note = this.db.select().from(notesTable).where(eq(notesTable.id, id)).get();
      if (!note) return;
      const content = (state?.content ?? null) as EditorDocument | null;
      const change = { content, updatedAt: dateOfChange(note) };
      this.db.update(notesTable).set(change).where(eq(notesTable.id, id)).run();
      follow(`note ${id}`, () => mentions.syncForNote(this.db, id));
      entitySearchIndex.syncNotes(this.db, [id]);
    }
  }

  syncSceneRevision(request: SceneRevisionSyncRequest): UndoHistoryEntry | null {
    return this.services.editorSteps.follow(request);
  }
}
