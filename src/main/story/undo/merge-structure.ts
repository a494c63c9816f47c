import type { StructureMode } from '#shared/records/novels';
import { lcsDiff } from '#shared/sequence-diff';
import type { Database } from '../../storage/database';
import {
  type Part,
  type Place,
  parts,
  readStructure,
  type Structure,
  withOrder,
  writeStructure,
} from './structure-snapshot';

/** Whether a novel in this mode has only one act or chapter, which contains everything and is not shown. */
const isSingle = (part: Part | undefined, mode: StructureMode) =>
  part === 'acts' ? mode !== 'acts_chapters_scenes' : part === 'chapters' && mode === 'scenes_only';

/**
 * Repeats the later steps of a novel after an undo or a redo that concerns its structure mode. The acts and chapters in which they
 * have put something may not exist in the other mode. So a step is not repeated place by place: the structure to which it
 * had led is merged with what the undo has changed below it.
 */
export class StructureMerge {
  /** The structure before the first of the steps, as the undo has left it. */
  private readonly now: Structure;
  private present: Structure;
  /** The change of the order by the undo. */
  private readonly changed = {} as Record<Part, OrderChange>;
  /** The acts, chapters and scenes that the steps have moved until now. */
  private readonly moved = new Set<string>();

  /** `then` is the structure before the first of the steps, as it was when the step was made. */
  constructor(
    private readonly db: Database,
    private readonly novelId: string,
    private readonly then: Structure,
  ) {
    this.now = readStructure(db, novelId);
    this.present = this.now;
    for (const part of parts) this.changed[part] = compareOrders(then.order[part], this.now.order[part]);
  }

  /** Repeats a step that had led from one structure to the other. */
  repeat(before: Structure, after: Structure): void {
    // New scenes are added at the end, so of two neighbours that have changed places, the one now first counts as moved.
    for (const part of parts)
      for (const id of compareOrders(after.order[part], before.order[part]).removed) this.moved.add(id);
    const merged = this.merge(before, after);
    writeStructure(this.db, this.present, merged);
    this.present = merged;
  }

  private merge(before: Structure, after: Structure): Structure {
    const { then, now, present } = this;
    const mode = after.mode === then.mode ? now.mode : after.mode;
    const order = {} as Structure['order'];
    for (const part of parts) order[part] = repeatChange(this.changed[part], after.order[part], this.moved);
    const places: Structure['places'] = { acts: {}, chapters: {}, scenes: {} };
    let parents = [this.novelId];
    for (const [level, part] of parts.entries()) {
      let shown = order[part];
      // An act and a chapter are needed for all that is to be shown, even if they were deleted.
      const isNeeded = isSingle(part, mode) || parts.slice(level + 1).some((below) => order[below].length);
      if (!shown.length && isNeeded) {
        const [id] = [...present.order[part], ...after.order[part], ...Object.keys(present.places[part])];
        shown = [id!];
      }
      if (isSingle(part, mode)) shown = [now.order[part].find((id) => shown.includes(id)) ?? shown[0]!];
      const counts = new Map<string, number>();
      const parentIds = this.findParents(part, shown, parents, after);
      for (const [index, id] of shown.entries()) {
        const parentId = parentIds[index]!;
        const position = (counts.get(parentId) ?? 0) + 1;
        counts.set(parentId, position);
        places[part][id] = { parentId, state: 'active', position };
      }
      for (const id of Object.keys(present.places[part]))
        places[part][id] ??= this.hiddenPlace(part, id, { before, after, parents });
      parents = shown;
    }
    return withOrder(mode, places);
  }

  /** Finds the parent of each row among the visible ones. */
  private findParents(part: Part, order: string[], parents: string[], after: Structure): string[] {
    if (parents.length === 1) return order.map(() => parents[0]!);
    const wasSingle = isSingle(parts[parts.indexOf(part) - 1], after.mode);
    const homes = order.map((id) => {
      const [then, now, later] = [this.then, this.now, after].map(({ places }) => places[part][id]?.parentId);
      return parents.indexOf((wasSingle || later === then ? now : later) ?? '');
    });
    // In a single chapter the writer has seen only the order of the scenes, so it decides which of them can return.
    const staying = wasSingle
      ? findRising(homes, (index) => (this.moved.has(order[index]!) ? 1 : order.length))
      : new Set(homes.keys());
    let place = 0;
    return homes.map((home, index) => {
      if (home >= 0 && staying.has(index)) place = home;
      return parents[place]!;
    });
  }

  private hiddenPlace(
    part: Part,
    id: string,
    { before, after, parents }: { before: Structure; after: Structure; parents: string[] },
  ): Place {
    const was = this.present.places[part][id]!;
    const [then, later] = [before, after].map(({ places }) => places[part][id]);
    const isStep = later && later.state !== then?.state;
    const state = isStep ? later.state : was.state;
    if (state === 'active' || state === 'archived') return { ...was, state: 'archived' };
    // Scenes that were deleted together with a chapter are in that chapter. If it is visible again, only they stay deleted.
    const parentId = isStep && state !== 'deleted' ? later.parentId : was.parentId;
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
 * Makes the change in another order. What was added or moved follows the same neighbour there. What later steps have moved too
 * stays where they have put it.
 */
function repeatChange(
  { removed, added, after }: OrderChange,
  order: string[],
  movedLater: Set<string>,
): string[] {
  const present = new Set(order);
  const isGone = (id: string) => removed.has(id) && !(added.has(id) && present.has(id));
  const isPlaced = (id: string) => added.has(id) && !isGone(id) && !(removed.has(id) && movedLater.has(id));
  const result = order.filter((id) => !isGone(id) && !isPlaced(id));
  let place = 0;
  for (const id of added.size ? after : []) {
    if (isPlaced(id)) result.splice(place++, 0, id);
    else place = result.indexOf(id) + 1 || place;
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
