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
import type { EditorSteps } from './editor-steps';
import { StepParting } from './separate-authors';
import { StepWriter, type StoryDesk } from './step-writer';
import type { UndoHistoryModel } from './undo-log';

interface Collaborators extends StoryDesk {
  undoLog: UndoHistoryModel;
  editorSteps: EditorSteps;
}

/** Decides what goes back together when the writer takes a change back, and what comes again. */
export class UndoHistoryService {
  private readonly undoLog: UndoHistoryModel;
  private readonly writer: StepWriter;
  private readonly parting: StepParting;
  /** A power cut may have kept the last texts from becoming steps. */
  private isWhole = false;

  constructor(
    private readonly db: Database,
    private readonly services: Collaborators,
  ) {
    this.undoLog = services.undoLog;
    this.writer = new StepWriter(db, services.undoLog, services);
    this.parting = new StepParting(services.undoLog, services.sceneRevisionsModel);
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
    if (latest.groupId) this.db.transaction(() => this.parting.part(latest.groupId!));
    if (isOneStep && latest.groupId) this.undoLog.joinWhatIsOnTop(latest.groupId);
    const entry = isOneStep && !latest.groupId ? (this.rangeOf(latest)[0] ?? latest) : latest;
    const range = this.rangeOf(entry);
    const isSeen = await this.writer.write('undo', isOneStep ? range : this.withDeletions(range));
    return this.answer(entry.id, isSeen);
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
    return this.answer(entry.id, await this.writer.write('redo', range));
  }

  private answer(id: string, isSeen: boolean): UndoHistoryEntry | null {
    const entry = this.undoLog.getById(id);
    return isSeen || !entry ? entry : { ...entry, hasChangedNothing: true };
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

  syncSceneRevision(request: SceneRevisionSyncRequest): UndoHistoryEntry | null {
    return this.services.editorSteps.countStep(request);
  }
}
