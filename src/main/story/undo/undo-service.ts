import type {
  ChangedThing,
  KindOfChange,
  SceneRevisionSyncRequest,
  UndoActionType,
  UndoDirection,
  UndoHistoryEntry,
  UndoHistoryListParams,
  UndoRedoRequest,
} from '#shared/records/undo';
import type { Database } from '../../storage/database';
import { containersOf } from '../structure';
import type { SceneEditorSync } from './scene-editor-sync';
import { AuthorSeparator } from './separate-authors';
import { StepWriter, type StoryServices } from './step-writer';
import { isOfDocument } from './undo-list';
import type { UndoHistoryModel } from './undo-log';

/*
 * The history has an entry for each change of a record. One undo takes back
 *
 * - the newest entry, when the writer presses the key,
 * - the whole group of an entry, such as all that one reply of a model has changed, or
 * - an entry chosen from the menu, with all later ones that have changed the same thing.
 *
 * In the first two cases, what others have changed since then stays, unless it depends on the undone words.
 */

interface Collaborators extends StoryServices {
  undoLog: UndoHistoryModel;
  editorSync: SceneEditorSync;
}

/** Decides which entries of the history are undone or redone together. `StepWriter` does it. */
export class UndoHistoryService {
  private readonly undoLog: UndoHistoryModel;
  private readonly writer: StepWriter;
  private readonly authors: AuthorSeparator;
  /** The loaded page that has last asked for the history. The one before it may have crashed. */
  private reader: object | undefined | null = null;

  constructor(
    private readonly db: Database,
    private readonly services: Collaborators,
  ) {
    this.undoLog = services.undoLog;
    this.writer = new StepWriter(db, services.undoLog, services);
    this.authors = new AuthorSeparator(services.undoLog, services.sceneRevisions);
  }

  list(params: UndoHistoryListParams = {}): UndoHistoryEntry[] {
    const reader = this.undoLog.currentRequest()?.document;
    if (reader !== this.reader) this.addLostSteps();
    this.reader = reader;
    return this.undoLog.listWithLabels(params);
  }

  /** Adds the texts that a crash of the program or of its page has left out of the history. */
  private addLostSteps() {
    this.services.sceneRevisions.storeMissing();
    // After a crash between an undo in an editor and its save, the history is ahead of the text.
    this.keepTexts(this.undoLog.list({ status: 'redo' }));
  }

  listGroup(groupId: string): KindOfChange[] {
    return this.undoLog.listGroup(groupId);
  }

  /**
   * Undoes the requested entry, or the latest one, with all that belong to it. Returns the entry, or null if there is
   * none.
   */
  async undo({ id, novelId, by }: UndoRedoRequest = {}): Promise<UndoHistoryEntry | null> {
    const requested = id ? this.undoLog.getById(id) : this.undoLog.getLatestUndoable(novelId);
    if (!requested || requested.undoneAt) return null;
    const { groupId } = requested;
    const isOneStep = !id || by === 'key';
    // 1. Others may have typed in the same text since the writer pressed the key. Their words become entries too.
    if (by === 'key') this.services.sceneRevisions.storeTyped();
    if (groupId) this.keepTexts(this.rangeOf(requested));
    // 2. What other authors have changed in the same texts since is separated from the step, and stays.
    if (isOneStep || groupId) this.db.transaction(() => this.authors.separate(requested));
    // 3. Changes that depend on the words of the group cannot stay. They join it, so that one redo restores them all.
    if (isOneStep && groupId) this.undoLog.addLaterChanges(groupId);
    // 4. After a crash, a text may still lack the entry of its last words. They are undone before the requested step.
    if (!groupId) this.keepTexts([requested]);
    const isSingle = isOneStep && !groupId;
    const entry = isSingle ? this.latestOfText(requested) : requested;
    const range = isSingle ? [entry] : this.rangeOf(entry);
    // 5. A change chosen from the menu may be in something that was deleted since.
    const steps = isOneStep ? range : this.withDeletions('undo', range);
    const hasVisibleChange = await this.writer.write('undo', steps);
    return this.answer(entry.id, hasVisibleChange);
  }

  /**
   * The latest change of the entry's text, which is undone before the entry. It may have rewritten the same words, or
   * have had no entry until now. For a change of anything else, this is the entry itself.
   */
  private latestOfText(entry: UndoHistoryEntry): UndoHistoryEntry {
    return (isOfDocument(entry) && this.rangeOf(entry)[0]) || entry;
  }

  async redo({ id, novelId, by }: UndoRedoRequest = {}): Promise<UndoHistoryEntry | null> {
    const latest = { novelId, status: 'redo', limit: 1 } as const;
    const requested = id ? this.undoLog.getById(id) : this.undoLog.list(latest)[0];
    if (!requested?.undoneAt || requested.invalidatedAt) return null;
    // The redo key must not overwrite a change that was made after the undo.
    if (by === 'key' && this.undoLog.hasLaterChange(requested)) return null;
    this.keepTexts(this.undoLog.listRedoableGroupRange(requested));
    // Keeping the text may have recorded a change, which makes this redo impossible.
    const entry = this.undoLog.getById(requested.id);
    if (!entry?.undoneAt || entry.invalidatedAt) return null;
    const isOneStep = !id || by === 'key';
    const undone =
      isOneStep || entry.groupId
        ? this.undoLog.listRedoableGroupRange(entry)
        : this.undoLog.listRedoableScopeRange(entry);
    const range = this.undoLog.withEarlierTexts(this.undoLog.onlyUndoneWith(entry, undone));
    // Deletions from before the undo are repeated by a redo of their own.
    const isLater = ({ undoneAt, createdAt }: UndoHistoryEntry) => !undoneAt && createdAt > entry.undoneAt!;
    const deletions = this.withDeletions('redo', range).filter(isLater);
    if (deletions.length) await this.writer.write('undo', deletions);
    return this.answer(entry.id, await this.writer.write('redo', range));
  }

  private answer(id: string, hasVisibleChange: boolean): UndoHistoryEntry | null {
    const entry = this.undoLog.getById(id);
    return hasVisibleChange || !entry ? entry : { ...entry, hasChangedNothing: true };
  }

  /** The entries that are undone together with this one. */
  private rangeOf(entry: UndoHistoryEntry): UndoHistoryEntry[] {
    return entry.groupId
      ? this.undoLog.listUndoableGroupRange(entry.groupId)
      : this.undoLog.listUndoableScopeRange(entry);
  }

  /**
   * Adds the deletions of the changed records, and of the chapters and acts that contain them before or after the step.
   * Undoing these too lets the writer see the result. A step that itself removes a record needs none of them, and neither
   * does a new order.
   */
  private withDeletions(direction: UndoDirection, range: UndoHistoryEntry[]): UndoHistoryEntry[] {
    const needsNoDeletions = direction === 'undo' ? /create$|order$/ : /delete$|order$/;
    const records = range
      .filter(({ actionType }) => !needsNoDeletions.test(actionType))
      .flatMap((entry) => [entry, ...placeAfter(direction, entry)]);
    const steps = new Map(range.map((entry) => [entry.id, entry]));
    for (const record of records)
      for (const { entityType, entityId } of [record, ...containersOf(this.db, record)]) {
        const action = `${entityType.replaceAll('_', '.')}.delete` as UndoActionType;
        const deletion = this.undoLog.getLatestForEntityAction(entityType, entityId, action);
        // Deletions by a model's reply are undone with all that the reply has changed.
        for (const entry of deletion && !deletion.undoneAt ? this.rangeOf(deletion) : [])
          steps.set(entry.id, entry);
      }
    return [...steps.values()];
  }

  /** Stores what was typed since the last revision, before an undo or redo replaces the text. */
  private keepTexts(entries: UndoHistoryEntry[]): void {
    const steps = entries.filter(({ actionType }) => actionType === 'scene.content.revision');
    for (const sceneId of new Set(steps.map(({ entityId }) => entityId))) {
      this.services.sceneRevisions.storePresent(sceneId);
    }
  }

  syncSceneRevision(request: SceneRevisionSyncRequest): UndoHistoryEntry | null {
    return this.services.editorSync.follow(request);
  }
}

/** The chapter or act to which the undo or redo of a move leads. */
function placeAfter(direction: UndoDirection, { actionType, after }: UndoHistoryEntry): ChangedThing[] {
  const side = direction === 'undo' ? 'from' : 'to';
  if (actionType === 'scene.move')
    return [{ entityType: 'chapter', entityId: String(after?.[`${side}ChapterId`]) }];
  if (actionType === 'chapter.move')
    return [{ entityType: 'act', entityId: String(after?.[`${side}ActId`]) }];
  return [];
}
