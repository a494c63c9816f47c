import type { EditorDocument } from '#shared/documents/index';
import type { SceneRevisionSyncRequest, UndoHistoryEntry } from '#shared/records/undo';
import { logger } from '../../storage/logging';
import { revisionContent } from '../../storage/scene-text';
import { type SceneRevisionsModel, stepOf } from '../scene-revisions';
import type { UndoHistoryModel } from './undo-log';

const log = logger.child('UNDO_HISTORY_SERVICE');

type Direction = 'undo' | 'redo';

/**
 * Follows the editors, which undo and redo the text of a scene by themselves, key by key, long before it is saved. Where
 * one meets the version before the step that led to the present one, or after the step undone last, that step counts as
 * undone or made again.
 */
export class EditorSteps {
  /** Which way the editor has gone from the version that it met last, by scene; null while it stands there. */
  private readonly ways = new Map<string, Direction | null>();

  constructor(
    private readonly undoLog: UndoHistoryModel,
    private readonly revisions: SceneRevisionsModel,
  ) {}

  countStep({ sceneId, content, direction = 'undo' }: SceneRevisionSyncRequest): UndoHistoryEntry | null {
    log.debug('syncSceneRevision: start', { sceneId });
    // The text from which the writer sets out.
    if (!this.ways.has(sceneId)) this.revisions.keepPresent(sceneId);
    const way = this.ways.get(sceneId) ?? null;
    const { standing, undone } = this.undoLog.getNeighbours(stepOf(sceneId));
    if (!standing && !undone) log.debug('syncSceneRevision: no entry', { sceneId });
    const back = standing && this.compare(standing, content as EditorDocument | null);
    if (standing && back?.isBefore) {
      this.undoLog.markUndone(standing.id);
      log.debug('syncSceneRevision: marked undone', { entryId: standing.id });
      return this.arrived(sceneId, standing.id);
    }
    const forth = undone && this.compare(undone, content as EditorDocument | null);
    if (undone && forth?.isAfter) {
      this.undoLog.markRedone(undone.id);
      log.debug('syncSceneRevision: marked redone', { entryId: undone.id });
      return this.arrived(sceneId, undone.id);
    }
    this.ways.set(sceneId, back?.isAfter || forth?.isBefore ? null : (way ?? direction));
    return undone ?? standing;
  }

  /** The history of such a scene is ahead of the text that is stored. */
  isUnderWay(sceneId: string): boolean {
    return this.ways.has(sceneId);
  }

  /**
   * The way on which the editor of a scene has stopped: null at a version, nothing if it has not set out. The next steps are
   * counted from there.
   */
  stop(sceneId: string): Direction | null | undefined {
    const way = this.ways.get(sceneId);
    this.ways.delete(sceneId);
    return way;
  }

  private arrived(sceneId: string, entryId: string): UndoHistoryEntry | null {
    this.ways.set(sceneId, null);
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
    const { contentHash: hash, contentText: text } = revisionContent(content);
    const [matchesBefore, matchesAfter] = [old.contentHash === hash, current.contentHash === hash];
    log.debug('syncSceneRevision: hash check', { sceneId, entryId, matchesBefore, matchesAfter, undoneAt });
    if (matchesBefore || matchesAfter) return { isBefore: matchesBefore, isAfter: matchesAfter };

    // The editor may write the same text with other ids in its nodes.
    const matchesBeforeText = old.contentText === text;
    const matchesAfterText = current.contentText === text;
    log.debug('syncSceneRevision: text fallback', { sceneId, entryId, matchesBeforeText, matchesAfterText });
    if (matchesBeforeText === matchesAfterText) return neither;
    return { isBefore: matchesBeforeText, isAfter: matchesAfterText };
  }
}
