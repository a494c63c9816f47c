import { docToPlainText, type EditorDocument } from '#shared/documents/index';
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
import { contentHash } from '../storage/scene-text';
import { buildUndoSteps, type UndoableServices, type UndoStep } from './undo-steps';

const log = logger.child('UNDO_HISTORY_SERVICE');

type Direction = 'undo' | 'redo';

/**
 * Takes changes back and makes them again, through the services that made them. What belongs together is undone
 * in one transaction: whole or not at all.
 */
export class UndoHistoryService {
  private readonly history: UndoHistoryModel;
  private readonly steps: Record<string, UndoStep>;

  constructor(
    private readonly db: Database,
    private readonly services: UndoableServices,
  ) {
    this.history = services.undoHistoryModel;
    this.steps = buildUndoSteps(services);
  }

  list(params: UndoHistoryListParams = {}): UndoHistoryEntry[] {
    return this.history.listWithLabels(params);
  }

  listGroup(groupId: string): ChangedThing[] {
    return this.history.listGroup(groupId);
  }

  /** Answers the entry asked for, or the latest one, after everything that belongs to it is undone. */
  async undo({ id, novelId }: UndoRedoRequest = {}): Promise<UndoHistoryEntry | null> {
    const entry = id ? this.history.getById(id) : this.history.getLatestUndoable(novelId);
    if (!entry || entry.undoneAt) return null;
    const alone = id ? this.history.listUndoableScopeRange(entry) : [entry];
    const range = entry.groupId ? this.history.listUndoableGroupRange(entry.groupId) : alone;
    await this.write('undo', range);
    return this.history.getById(entry.id);
  }

  async redo({ id, novelId }: UndoRedoRequest = {}): Promise<UndoHistoryEntry | null> {
    const entry = id ? this.history.getById(id) : this.history.getLatestRedoable(novelId);
    if (!entry?.undoneAt || entry.invalidatedAt) return null;
    if (entry.groupId && this.history.hasInvalidatedGroupRedo(entry.groupId)) {
      this.history.invalidateRedoGroup(entry.groupId);
      return null;
    }
    const alone = id ? this.history.listRedoableScopeRange(entry) : [entry];
    const range = entry.groupId ? this.history.listRedoableGroupRange(entry.groupId) : alone;
    await this.write('redo', range);
    return this.history.getById(entry.id);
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

  /**
   * The editor undoes and redoes the text of a scene by itself. When it arrives at the text before the step that led
   * to the present one, or after the step undone last, that step counts as undone or made again.
   */
  syncSceneRevision({ sceneId, content }: SceneRevisionSyncRequest): UndoHistoryEntry | null {
    log.debug('syncSceneRevision: start', { sceneId });
    const { standing, undone } = this.history.getTextSteps(sceneId);
    const shows = (entry: UndoHistoryEntry) =>
      this.compareWithRevisions(entry, content as EditorDocument | null);
    if (!standing && !undone) log.debug('syncSceneRevision: no entry', { sceneId });
    if (standing && shows(standing).isBefore) {
      this.history.markUndone(standing.id);
      log.debug('syncSceneRevision: marked undone', { entryId: standing.id });
      return this.history.getById(standing.id);
    }
    if (undone && shows(undone).isAfter) {
      this.history.markRedone(undone.id);
      log.debug('syncSceneRevision: marked redone', { entryId: undone.id });
      return this.history.getById(undone.id);
    }
    return undone ?? standing;
  }

  private compareWithRevisions(
    { id: entryId, entityId: sceneId, before, after, undoneAt }: UndoHistoryEntry,
    content: EditorDocument | null,
  ): { isBefore: boolean; isAfter: boolean } {
    const neither = { isBefore: false, isAfter: false };
    const [beforeRevisionId, afterRevisionId] = [before?.revisionId, after?.revisionId];
    if (typeof beforeRevisionId !== 'string' || typeof afterRevisionId !== 'string') {
      const details = { sceneId, entryId, beforeRevisionId, afterRevisionId };
      log.debug('syncSceneRevision: missing revision ids', details);
      return neither;
    }
    const { sceneRevisionsModel } = this.services;
    const [old, current] = [beforeRevisionId, afterRevisionId].map((id) => sceneRevisionsModel.getOne(id));
    if (!old || !current) {
      const details = { sceneId, entryId, beforeExists: !!old, afterExists: !!current };
      log.debug('syncSceneRevision: missing revisions', details);
      return neither;
    }
    const hash = contentHash(content);
    const [matchesBefore, matchesAfter] = [old.contentHash === hash, current.contentHash === hash];
    log.debug('syncSceneRevision: hash check', { sceneId, entryId, matchesBefore, matchesAfter, undoneAt });
    if (matchesBefore || matchesAfter) return { isBefore: matchesBefore, isAfter: matchesAfter };

    // The editor may write the same text with other ids in its nodes.
    const text = docToPlainText(content, { excludeNodeTypes: ['beat'] });
    const matchesBeforeText = old.contentText === text;
    const matchesAfterText = current.contentText === text;
    log.debug('syncSceneRevision: text fallback', { sceneId, entryId, matchesBeforeText, matchesAfterText });
    if (matchesBeforeText === matchesAfterText) return neither;
    return { isBefore: matchesBeforeText, isAfter: matchesAfterText };
  }
}
