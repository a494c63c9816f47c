import type { EditorDocument } from '#shared/documents/index';
import type { SceneRevisionSyncRequest, UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { logger } from '../../storage/logging';
import { revisionContent } from '../../storage/scene-text';
import { hasSameText, type SceneRevisionsModel, textScope } from '../scene-revisions';
import type { UndoHistoryModel } from './undo-log';

const log = logger.child('UNDO_HISTORY_SERVICE');

/**
 * Follows the undo and redo of scene editors, which tell of every step long before they save the text. When an editor
 * reaches the revision before or after a history entry, the entry is marked as undone or redone.
 */
export class SceneEditorSync {
  /**
   * The direction in which each scene's editor has left the last revision that it reached, or null if it is still
   * there.
   */
  private readonly directions = new Map<string, UndoDirection | null>();

  constructor(
    private readonly undoLog: UndoHistoryModel,
    private readonly revisions: SceneRevisionsModel,
  ) {}

  follow({ sceneId, content, direction }: SceneRevisionSyncRequest): UndoHistoryEntry | null {
    log.debug('syncSceneRevision: start', { sceneId });
    // The first undo leaves the stored text, which may not be in any revision yet.
    if (!this.isMoving(sceneId)) this.revisions.storePresent(sceneId);
    const { done, undone } = this.undoLog.getAdjacent(textScope(sceneId));
    if (!done && !undone) log.debug('syncSceneRevision: no entry', { sceneId });
    const text = content as EditorDocument | null;
    if (done && direction !== 'redo' && this.compare(done, text).isBefore) {
      this.undoLog.markUndone(done.id);
      log.debug('syncSceneRevision: marked undone', { entryId: done.id });
      return this.reached(sceneId, done.id);
    }
    if (undone && direction !== 'undo' && this.compare(undone, text).isAfter) {
      this.undoLog.markRedone(undone.id);
      log.debug('syncSceneRevision: marked redone', { entryId: undone.id });
      return this.reached(sceneId, undone.id);
    }
    const isAtRevision = this.revisions.isCurrent(sceneId, text);
    this.directions.set(sceneId, isAtRevision ? null : (this.directions.get(sceneId) ?? direction ?? 'undo'));
    return undone ?? done;
  }

  /** Whether the editor has undone or redone something since the text was last saved. */
  isMoving(sceneId: string): boolean {
    return this.directions.has(sceneId);
  }

  /**
   * Ends the following when the text is saved. Returns null if the editor has stopped at a revision, otherwise the
   * direction in which it has left the last one; undefined if it has not moved.
   */
  stop(sceneId: string): UndoDirection | null | undefined {
    const direction = this.directions.get(sceneId);
    this.directions.delete(sceneId);
    return direction;
  }

  private reached(sceneId: string, entryId: string): UndoHistoryEntry | null {
    this.directions.set(sceneId, null);
    return this.undoLog.getById(entryId);
  }

  private compare(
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
    const [old, current] = [beforeRevisionId, afterRevisionId].map((id) => this.revisions.getOne(id));
    if (!old || !current) {
      const details = { sceneId, entryId, beforeExists: !!old, afterExists: !!current };
      log.debug('syncSceneRevision: missing revisions', details);
      return neither;
    }
    const document = revisionContent(content);
    const [isBefore, isAfter] = [hasSameText(old, document), hasSameText(current, document)];
    log.debug('syncSceneRevision: compared', { sceneId, entryId, isBefore, isAfter, undoneAt });
    return { isBefore, isAfter };
  }
}
