import { isGone } from '#shared/errors';
import type {
  ChangedThing,
  SceneRevisionSyncRequest,
  UndoHistoryEntry,
  UndoHistoryListParams,
  UndoRedoRequest,
} from '#shared/records/undo';
import type { UndoHistoryModel } from '../records/undo-log';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { writeTogether } from '../turns';
import { buildUndoSteps, type UndoableServices, type UndoStep } from './undo-steps';

const log = logger.child('UNDO_HISTORY_SERVICE');

type Direction = 'undo' | 'redo';

/**
 * Takes changes back and makes them again, through the services that made them. What belongs together is undone
 * in one transaction: whole or not at all.
 */
export class UndoHistoryService {
  private readonly undoLog: UndoHistoryModel;
  private readonly steps: Record<string, UndoStep>;
  /** A power cut may have kept the last texts from becoming steps. */
  private isWhole = false;

  constructor(
    private readonly db: Database,
    private readonly services: UndoableServices,
  ) {
    this.undoLog = services.undoLog;
    this.steps = buildUndoSteps(db, services);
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
    await this.write('undo', this.rangeOf(entry));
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

  /** What was typed since the last version of a scene becomes one, and a step, before its text makes way. */
  private keepTexts(entries: UndoHistoryEntry[]): void {
    const steps = entries.filter(({ actionType }) => actionType === 'scene.content.revision');
    for (const sceneId of new Set(steps.map(({ entityId }) => entityId))) {
      this.services.sceneRevisionsModel.keepPresent(sceneId);
    }
  }

  private async write(direction: Direction, entries: UndoHistoryEntry[]): Promise<void> {
    await writeTogether(this.db, () =>
      this.stretches(entries).map((stretch) => {
        const written = this.apply(direction, stretch);
        for (const { id } of stretch) {
          if (direction === 'undo') this.undoLog.markUndone(id);
          else this.undoLog.markRedone(id);
        }
        return written;
      }),
    );
  }

  /** Neighbours that can be written together, and each other entry alone. */
  private stretches(entries: UndoHistoryEntry[]): UndoHistoryEntry[][] {
    const stretches: UndoHistoryEntry[][] = [];
    for (const entry of entries) {
      const last = stretches.at(-1);
      const isAlike = last?.[0]?.actionType === entry.actionType;
      if (isAlike && this.steps[entry.actionType]?.together) last!.push(entry);
      else stretches.push([entry]);
    }
    return stretches;
  }

  private apply(direction: Direction, stretch: UndoHistoryEntry[]): unknown {
    const [entry] = stretch as [UndoHistoryEntry];
    const step = this.steps[entry.actionType];
    if (!step) throw new Error(`Unsupported ${direction} action: ${entry.actionType}`);
    if (step.together) return step.together[direction](stretch.map(({ entityId }) => entityId));
    try {
      return step[direction](entry, { skipUndo: true, source: direction });
    } catch (error) {
      // What is gone for good must not stand in the way of every step before it.
      if (!isGone(error)) throw error;
      log.info(`Nothing is left to ${direction}: ${entry.actionType}`, { entryId: entry.id, error });
    }
  }

  syncSceneRevision(request: SceneRevisionSyncRequest): UndoHistoryEntry | null {
    return this.services.editorSteps.follow(request);
  }
}
