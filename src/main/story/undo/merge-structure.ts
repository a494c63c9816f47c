import type { StructureMode } from '#shared/records/novels';
import { lcsDiff } from '#shared/sequence-diff';
import {
  type Level,
  levels,
  type Place,
  placeChanges,
  type Structure,
  withOrder,
} from './structure-snapshot';

/** Whether a novel in this mode has only one act or chapter, which contains everything and is not shown. */
const isSingle = (level: Level | undefined, mode: StructureMode) =>
  level === 'acts' ? mode !== 'acts_chapters_scenes' : level === 'chapters' && mode === 'scenes_only';

/** Whether it was deleted, and not only archived by a change of mode. */
const isDeleted = (place: Place | undefined) =>
  place !== undefined && place.state !== 'active' && place.state !== 'archived';

/**
 * Repeats steps of a novel on another structure than the one on which they were made. The acts and chapters in which they
 * have put something may not exist there. So a step is not repeated place by place: the structure to which it had led is
 * merged with the new base.
 */
export class StructureMerge {
  /** The structure after the steps that were repeated until now. */
  private result: Structure;
  private readonly isSameBase: boolean;
  private readonly baseChange = {} as Record<Level, OrderChange>;
  /** The acts, chapters and scenes that the steps have moved until now. */
  private readonly moved = new Set<string>();

  constructor(
    private readonly formerBase: Structure,
    private readonly newBase: Structure,
  ) {
    this.result = newBase;
    this.isSameBase = !placeChanges(formerBase, newBase).length;
    for (const level of levels)
      this.baseChange[level] = compareOrders(formerBase.order[level], newBase.order[level]);
  }

  /** Repeats a step that had led from one structure to the other, and returns the structure to which it leads now. */
  repeat(beforeStep: Structure, afterStep: Structure): Structure {
    if (this.isSameBase) return afterStep;
    // New scenes are added at the end, so of two neighbours that have changed places, the one now first counts as moved.
    for (const level of levels)
      for (const id of compareOrders(afterStep.order[level], beforeStep.order[level]).removed)
        this.moved.add(id);
    this.result = this.merge(beforeStep, afterStep);
    return this.result;
  }

  private merge(beforeStep: Structure, afterStep: Structure): Structure {
    const { newBase, result } = this;
    const { novelId } = newBase;
    const mode = afterStep.mode === beforeStep.mode ? result.mode : afterStep.mode;
    const order = {} as Structure['order'];
    for (const level of levels) order[level] = this.findShown(level, beforeStep, afterStep);
    const places: Structure['places'] = { acts: {}, chapters: {}, scenes: {} };
    let parents = [novelId];
    for (const [depth, level] of levels.entries()) {
      let shown = order[level];
      // An act and a chapter are needed for all that is to be shown, even if they were deleted.
      const isNeeded = isSingle(level, mode) || levels.slice(depth + 1).some((below) => order[below].length);
      if (!shown.length && isNeeded) {
        const [id] = [
          ...afterStep.order[level],
          ...result.order[level],
          ...Object.keys(result.places[level]),
        ];
        shown = [id!];
      }
      const { order: merging } = isSingle(level, afterStep.mode) ? afterStep : newBase;
      if (isSingle(level, mode)) shown = [merging[level].find((id) => shown.includes(id)) ?? shown[0]!];
      const counts = new Map<string, number>();
      const parentIds = this.findParents(level, shown, parents, afterStep);
      for (const [index, id] of shown.entries()) {
        const parentId = parentIds[index]!;
        const position = (counts.get(parentId) ?? 0) + 1;
        counts.set(parentId, position);
        places[level][id] = { parentId, state: 'active', position };
      }
      for (const id of Object.keys(result.places[level]))
        places[level][id] ??= this.hiddenPlace(level, id, { beforeStep, afterStep, parents });
      parents = shown;
    }
    return withOrder({ novelId, mode, places });
  }

  /** The visible rows in their new order. Only a step that deletes something, or brings it back, changes whether it is deleted. */
  private findShown(level: Level, beforeStep: Structure, afterStep: Structure): string[] {
    const { order, places } = this.result;
    const change = compareOrders(beforeStep.order[level], afterStep.order[level]);
    const isMove = [...change.added].some((id) => change.removed.has(id));
    // A change of structure mode also shows or hides what only the new base has.
    const isOtherLevel = level !== 'scenes' && beforeStep.mode !== afterStep.mode;
    if (!isMove && !isOtherLevel) {
      const isNew = (id: string) => change.added.has(id) && !order[level].includes(id);
      const last = change.after.slice(change.after.findLastIndex((id) => !isNew(id)) + 1);
      const others = repeatChange(change, order[level], new Set()).filter((id) => !last.includes(id));
      return [...others, ...last];
    }
    const wasDeleted = (id: string) => isDeleted(beforeStep.places[level][id]);
    const back = order[level].filter((id) => wasDeleted(id) && isDeleted(afterStep.places[level][id]));
    const shown = repeatChange(this.baseChange[level], afterStep.order[level], this.moved);
    return repeatChange(
      { removed: new Set(), added: new Set(back), after: order[level] },
      shown.filter((id) => wasDeleted(id) || !isDeleted(places[level][id])),
      this.moved,
    );
  }

  /** Finds the parent of each row among the visible ones. */
  private findParents(level: Level, order: string[], parents: string[], afterStep: Structure): string[] {
    if (parents.length === 1) return order.map(() => parents[0]!);
    const { formerBase, newBase } = this;
    const above = levels[levels.indexOf(level) - 1]!;
    const wasSingle = isSingle(above, afterStep.mode);
    const homes = order.map((id) => {
      const [former, now, later] = [formerBase, newBase, afterStep].map(({ places }) => places[level][id]);
      const isPut =
        later?.state === 'active' && !(former?.state === 'active' && former.parentId === later.parentId);
      return parents.indexOf((isPut && !wasSingle ? later : now)?.parentId ?? '');
    });
    // In a single chapter the writer has seen only the order of the scenes, so it decides which of them can return.
    const isMoved = (id: string) => this.moved.has(id) || this.baseChange[level].added.has(id);
    const staying = [formerBase, newBase, afterStep].some((structure) => structure.order[above].length < 2)
      ? findRising(homes, (index) => (isMoved(order[index]!) ? 1 : order.length))
      : new Set(homes.keys());
    let place = 0;
    return homes.map((home, index) => {
      if (home >= 0 && staying.has(index)) place = home;
      return parents[place]!;
    });
  }

  private hiddenPlace(
    level: Level,
    id: string,
    { beforeStep, afterStep, parents }: { beforeStep: Structure; afterStep: Structure; parents: string[] },
  ): Place {
    const was = this.result.places[level][id]!;
    const [before, after] = [beforeStep, afterStep].map(({ places }) => places[level][id]);
    // Rows that the undo has deleted stay deleted, also in an act or a chapter that the step deletes.
    const isGone = was.state === 'deleted' && before?.state !== 'deleted';
    const isStep = after && after.state !== before?.state && !isGone;
    const state = isStep ? after.state : was.state;
    if (state === 'active' || state === 'archived') return { ...was, state: 'archived' };
    // Scenes that were deleted together with a chapter are in that chapter. If it is visible again, only they stay deleted.
    const parentId = isStep && state !== 'deleted' ? after.parentId : was.parentId;
    return { ...was, parentId, state: parents.includes(parentId) ? 'deleted' : state };
  }
}

/** The difference between two orders. What was moved counts as removed and added. */
interface OrderChange {
  removed: Set<string>;
  added: Set<string>;
  after: string[];
}
function compareOrders(before: string[], after: string[]): OrderChange {
  const change: OrderChange = { removed: new Set(), added: new Set(), after };
  for (const { type, value } of lcsDiff(before, after)) {
    if (type === 'delete') change.removed.add(value);
    if (type === 'insert') change.added.add(value);
  }
  return change;
}

/**
 * Makes the change in another order. What was added or moved follows the same neighbour there, unless later steps have
 * moved that. What they have moved too stays where they have put it.
 */
function repeatChange(
  { removed, added, after }: OrderChange,
  order: string[],
  movedLater: Set<string>,
): string[] {
  const present = new Set(order);
  const isGone = (id: string) => removed.has(id) && !(added.has(id) && present.has(id));
  const isPutLater = (id: string) => present.has(id) && (movedLater.has(id) || !removed.has(id));
  const isPlaced = (id: string) => added.has(id) && !isGone(id) && !isPutLater(id);
  const result = order.filter((id) => !isGone(id) && !isPlaced(id));
  let place = 0;
  for (const id of added.size ? after : []) {
    if (isPlaced(id)) result.splice(place++, 0, id);
    else if (!place || !movedLater.has(id)) place = result.indexOf(id) + 1 || place;
  }
  return result;
}

interface Chain {
  index: number;
  weight: number;
  previous?: Chain;
}

/** Finds the heaviest series of numbers that never fall, and returns their indexes. Negative ones are left out. */
function findRising(numbers: number[], weightOf: (index: number) => number): Set<number> {
  /** The heaviest series until now that ends with each number or a lower one. */
  const chains: Chain[] = Array.from({ length: Math.max(...numbers, -1) + 1 });
  for (const [index, number] of numbers.entries()) {
    const previous = chains[number];
    const chain = { index, previous, weight: (previous?.weight ?? 0) + weightOf(index) };
    for (let at = number; at >= 0 && at < chains.length && (chains[at]?.weight ?? 0) < chain.weight; at += 1)
      chains[at] = chain;
  }
  const indexes = new Set<number>();
  for (let chain = chains.at(-1); chain; chain = chain.previous) indexes.add(chain.index);
  return indexes;
}
