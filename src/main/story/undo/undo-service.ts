import type {
  ChangedThing,
  SceneRevisionSyncRequest,
  UndoActionType,
  UndoHistoryEntry,
  UndoHistoryListParams,
  UndoRedoRequest,
} from '#shared/records/undo';
import type { Database } from '../../storage/database';
import { containersOf } from '../structure';
import type { SceneEditorSync } from './scene-editor-sync';
import { AuthorSeparator } from './separate-authors';
import { StepWriter, type StoryServices } from './step-writer';
import type { UndoHistoryModel } from './undo-log';

interface Collaborators extends StoryServices {
  undoLog: UndoHistoryModel;
  editorSync: SceneEditorSync;
}

/** Undoes and redoes changes of the story. Decides which entries of the history belong together. */
export class UndoHistoryService {
  private readonly undoLog: UndoHistoryModel;
  private readonly writer: StepWriter;
  private readonly authors: AuthorSeparator;
  /** Whether texts that a crash has left out of the history were added to it. */
  private isComplete = false;

  constructor(
    private readonly db: Database,
    private readonly services: Collaborators,
  ) {
    this.undoLog = services.undoLog;
    this.writer = new StepWriter(db, services.undoLog, services);
    this.authors = new AuthorSeparator(services.undoLog, services.sceneRevisionsModel);
  }

  list(params: UndoHistoryListParams = {}): UndoHistoryEntry[] {
    if (!this.isComplete) this.services.sceneRevisionsModel.keepAllCurrent();
    this.isComplete = true;
    return this.undoLog.listWithLabels(params);
  }

  listGroup(groupId: string): ChangedThing[] {
    return this.undoLog.listGroup(groupId);
  }

  /**
   * Undoes the requested entry, or the latest one, with all that belong to it. With `isOneStep`,
   * only the latest change of its record is undone. Returns the entry, or null if there is none.
   */
  async undo(request: UndoRedoRequest = {}): Promise<UndoHistoryEntry | null> {
    const { id, novelId, isOneStep = !id } = request;
    const requested = id ? this.undoLog.getById(id) : this.undoLog.getLatestUndoable(novelId);
    if (!requested || requested.undoneAt) return null;
    // The page may have chosen the entry before it knew of the latest change.
    const latest = isOneStep ? (this.rangeOf(requested)[0] ?? requested) : requested;
    this.keepTexts(latest.groupId ? this.rangeOf(latest) : [latest]);
    if (latest.groupId) this.db.transaction(() => this.authors.separate(latest.groupId!));
    if (isOneStep && latest.groupId) this.undoLog.addLaterChanges(latest.groupId);
    // Keeping the texts may have recorded a newer change, which is then the one to undo.
    const entry = isOneStep && !latest.groupId ? (this.rangeOf(latest)[0] ?? latest) : latest;
    const range = this.rangeOf(entry);
    const hasVisibleChange = await this.writer.write('undo', isOneStep ? range : this.withDeletions(range));
    return this.answer(entry.id, hasVisibleChange);
  }

  async redo({ id, novelId, isOneStep = !id }: UndoRedoRequest = {}): Promise<UndoHistoryEntry | null> {
    const requested = id ? this.undoLog.getById(id) : this.undoLog.getLatestRedoable(novelId);
    if (!requested?.undoneAt || requested.invalidatedAt) return null;
    // The redo key must not overwrite a change that was made after the undo.
    if (id && isOneStep && this.undoLog.hasLaterChange(requested)) return null;
    this.keepTexts(requested.groupId ? this.undoLog.listRedoableGroupRange(requested.groupId) : [requested]);
    // Keeping the text may have recorded a change, which makes this redo impossible.
    const entry = this.undoLog.getById(requested.id);
    if (!entry?.undoneAt || entry.invalidatedAt) return null;
    if (entry.groupId && this.undoLog.hasInvalidatedGroupRedo(entry.groupId)) {
      this.undoLog.invalidateRedoGroup(entry.groupId);
      return null;
    }
    const alone = isOneStep ? [entry] : this.undoLog.listRedoableScopeRange(entry);
    const range = entry.groupId ? this.undoLog.listRedoableGroupRange(entry.groupId) : alone;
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
   * Adds the deletion of the record and of what contains it, since the undo of an older change brings the record back.
   * The undo of its creation does not, and an order is a change of the parent.
   */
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

  /** Stores what was typed since the last revision, before an undo or redo replaces the text. */
  private keepTexts(entries: UndoHistoryEntry[]): void {
    const steps = entries.filter(({ actionType }) => actionType === 'scene.content.revision');
    for (const sceneId of new Set(steps.map(({ entityId }) => entityId))) {
      this.services.sceneRevisionsModel.keepCurrent(sceneId);
    }
  }

  syncSceneRevision(request: SceneRevisionSyncRequest): UndoHistoryEntry | null {
    return this.services.editorSync.follow(request);
  }
}
