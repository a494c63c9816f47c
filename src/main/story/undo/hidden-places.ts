import type { StructureMode } from '#shared/records/novels';
import type { Database } from '../../storage/database';
import { StoryRestorer } from './story-restorer';
import {
  placeChanges,
  readStructure,
  type Structure,
  shownLevels,
  withOrder,
  writePlaces,
} from './structure-snapshot';
import type { UndoHistoryModel } from './undo-log';

/**
 * Shows the acts and chapters again that the undo of a change of structure mode has hidden. A writer who chooses that mode in the
 * settings expects them there, as after a redo.
 */
export function showHiddenPlaces(
  db: Database,
  undoLog: UndoHistoryModel,
  { novelId, mode }: { novelId: string; mode: StructureMode },
): void {
  const scope = { entityType: 'novel', entityId: novelId, actionType: 'novel.structureMode' } as const;
  // Later changes of mode would hide the effect of an older one.
  if (!undoLog.getAdjacent(scope).undone) return;
  const { undone } = undoLog.listAround(scope);
  const changes = undone.slice(0, undone.findIndex(({ after }) => after?.structureMode === mode) + 1);
  const present = readStructure(db, novelId);
  if (!changes.length || shownLevels[mode] < shownLevels[present.mode]) return;
  // The choice in the settings is a step of its own, so only the places are taken over from the redo.
  const story = new StoryRestorer(db, undoLog);
  story.restore('redo', changes);
  const redone = readStructure(db, novelId);
  story.restore('undo', changes.toReversed());
  // A change on the way that had merged the present chapters would merge them again.
  const isMerging = changes.some(
    ({ after }) => shownLevels[after?.structureMode as StructureMode] < shownLevels[present.mode],
  );
  writePlaces(db, placeChanges(present, isMerging ? withActs(present, redone) : redone));
}

/** A structure without visible acts, with those of another one around its chapters. Chapters that are hidden there stay in their act. */
function withActs(structure: Structure, { mode, places, order }: Structure): Structure {
  const [acts, chapters] = [{ ...structure.places.acts }, { ...structure.places.chapters }];
  for (const id of order.acts) acts[id] = places.acts[id]!;
  const counts: Record<string, number> = {};
  for (const id of structure.order.chapters) {
    const { parentId } = (order.chapters.includes(id) ? places : structure.places).chapters[id]!;
    counts[parentId] = (counts[parentId] ?? 0) + 1;
    chapters[id] = { parentId, state: 'active', position: counts[parentId] };
  }
  return withOrder({ ...structure, mode, places: { ...structure.places, acts, chapters } });
}
