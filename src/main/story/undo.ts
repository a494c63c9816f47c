import type {
  ChangedThing,
  SceneRevisionSyncRequest,
  UndoHistoryEntry,
  UndoHistoryListParams,
  UndoRedoRequest,
} from '#shared/records/undo';
import type { UndoHistoryModel } from '../records/undo-log';
import type { Database } from '../storage/database';
import { buildUndoSteps, type UndoableServices, type UndoStep } from './undo-steps';

type Direction = 'undo' | 'redo';

/**
 * Takes changes back and makes them again, through the services that made them. What belongs together is undone
 * in one transaction: whole or not at all.
 */
export class UndoHistoryService {
  private readonly history: UndoHistoryModel;
  private readonly steps: Record<string, UndoStep>;
  /** A power cut may have kept the last texts from becoming steps. */
  private isWhole = false;

  constructor(
    private readonly db: Database,
    private readonly services: UndoableServices,
  ) {
    this.history = services.undoHistoryModel;
    this.steps = buildUndoSteps(services);
  }

  list(params: UndoHistoryListParams = {}): UndoHistoryEntry[] {
    if (!this.isWhole) this.services.sceneRevisionsModel.keepAllPresent();
    this.isWhole = true;
    return this.history.listWithLabels(params);
  }

  listGroup(groupId: string): ChangedThing[] {
    return this.history.listGroup(groupId);
  }

  /** Answers the entry that was undone, the one asked for or the latest, after everything that belongs to it. */
  async undo(request: UndoRedoRequest = {}): Promise<UndoHistoryEntry | null> {
    const { id, novelId, isOneStep = !id } = request;
    const asked = id ? this.history.getById(id) : this.history.getLatestUndoable(novelId);
    if (!asked || asked.undoneAt) return null;
    this.keepTexts(asked.groupId ? this.history.listUndoableGroupRange(asked.groupId) : [asked]);
    const entry = isOneStep ? (this.history.getNeighbours(asked).standing ?? asked) : asked;
    const range = entry.groupId
      ? this.history.listUndoableGroupRange(entry.groupId)
      : this.history.listUndoableScopeRange(entry);
    await this.write('undo', range);
    return this.history.getById(entry.id);
  }

  async redo({ id, novelId, isOneStep = !id }: UndoRedoRequest = {}): Promise<UndoHistoryEntry | null> {
    const asked = id ? this.history.getById(id) : this.history.getLatestRedoable(novelId);
    if (!asked?.undoneAt || asked.invalidatedAt) return null;
    // As many redos as undos lead back, and none of them further than that.
    if (id && isOneStep && this.history.isOvertaken(asked)) return null;
    this.keepTexts(asked.groupId ? this.history.listRedoableGroupRange(asked.groupId) : [asked]);
    // What was written since has no version before this one.
    const entry = this.history.getById(asked.id);
    if (!entry?.undoneAt || entry.invalidatedAt) return null;
    if (entry.groupId && this.history.hasInvalidatedGroupRedo(entry.groupId)) {
      this.history.invalidateRedoGroup(entry.groupId);
      return null;
    }
    const alone = isOneStep ? [entry] : this.history.listRedoableScopeRange(entry);
    const range = entry.groupId ? this.history.listRedoableGroupRange(entry.groupId) : alone;
    await this.write('redo', range);
    return this.history.getById(entry.id);
  }

  /** What was typed since the last version of a scene becomes one, and a step, before its text makes way. */
  private keepTexts(entries: UndoHistoryEntry[]): void {
    const steps = entries.filter(({ actionType }) => actionType === 'scene.content.revision');
    for (const sceneId of new Set(steps.map(({ entityId }) => entityId))) {
      this.services.sceneRevisionsModel.keepPresent(sceneId);
    }
  }

  private async write(direction: Direction, entries: UndoHistoryEntry[]): Promise<void> {
    const toFollow = this.db.transaction(() =>
      entries.map((entry) => {
        const written = this.apply(direction, entry);
        if (direction === 'undo') this.history.markUndone(entry.id);
        else this.history.markRedone(entry.id);
        return written;
      }),
    );
    await Promise.all(toFollow);
  }

  private apply(direction: Direction, entry: UndoHistoryEntry): unknown {
    const step = this.steps[entry.actionType];
    if (!step) throw new Error(`Unsupported ${direction} action: ${entry.actionType}`);
    return step[direction](entry, { skipUndo: true, source: direction });
  }

  syncSceneRevision(request: SceneRevisionSyncRequest): UndoHistoryEntry | null {
    return this.services.editorSteps.follow(request);
  }
}
