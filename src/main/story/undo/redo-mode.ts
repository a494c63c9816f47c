import type { StructureMode } from '#shared/records/novels';
import type { Database } from '../../storage/database';
import { StoryRestorer } from './story-restorer';
import { placeChanges, readStructure, writePlaces } from './structure-snapshot';
import type { UndoHistoryModel } from './undo-log';

/**
 * Redoes the undone changes of structure mode that lead to this mode. A writer who chooses the mode in the settings again expects
 * the acts and chapters that the undo has hidden. Returns false if the mode still has to be changed.
 */
export function redoModeChange(
  db: Database,
  undoLog: UndoHistoryModel,
  { novelId, mode }: { novelId: string; mode: StructureMode },
): boolean {
  const scope = { entityType: 'novel', entityId: novelId, actionType: 'novel.structureMode' } as const;
  // Later changes of mode would hide the effect of an older one.
  if (!undoLog.getAdjacent(scope).undone) return false;
  const { undone } = undoLog.listAround(scope);
  const changes = undone.slice(0, undone.findIndex(({ after }) => after?.structureMode === mode) + 1);
  if (!changes.length) return false;
  const story = new StoryRestorer(db, undoLog);
  const present = readStructure(db, novelId);
  story.restore('redo', changes);
  if (changes.every(({ groupId }) => !groupId)) return true;
  // The undo of a model's reply must not take back the choice of the writer, so only the places are taken over.
  const redone = readStructure(db, novelId);
  story.restore('undo', changes.toReversed());
  writePlaces(db, placeChanges(present, redone));
  return false;
}
