/** Positions for the bubbles of floaters: inside the window, snapped to its edges, and apart from each other. */

export interface Position {
  x: number;
  y: number;
}

/** The largest coordinates of a bubble's top left corner. The smallest are 0. */
export interface FloaterBounds {
  maxX: number;
  maxY: number;
}

export interface SettleOptions {
  /** Floaters that must not move, such as the one that the writer is dragging. */
  lockedIds?: readonly string[];
}

export const BUBBLE_SIZE = 50;
/** The smallest distance between the centres of two bubbles. */
const SPACING = 62;
/** The distance of the first new floater from the corner of the window. */
const SPAWN_INSET = 44;
/** The distances from an edge at which a floater snaps to it, and up to which it stays there. */
const SNAP = 20;
const STICKY_SNAP = 36;
const PUSH_PASSES = 24;

export const clamp = (value: number, min: number, max: number) =>
  Math.min(Math.max(value, min), Math.max(min, max));

export function clampToBounds<P extends Position>(position: P, bounds: FloaterBounds): P {
  const { maxX, maxY } = bounds;
  return { ...position, x: clamp(position.x, 0, maxX), y: clamp(position.y, 0, maxY) };
}

/** Whether a position is at an edge. Coordinates may differ by a fraction of a pixel. */
export const isAt = (position: number, edge: number) => Math.abs(position - edge) <= 0.5;

/** Snaps a floater to an edge of the window. It takes a longer drag to leave the edge than to snap to it. */
export function snapToEdge(value: number, previous: number | undefined, min: number, max: number): number {
  if (max <= min) return min;
  const wasAt = (edge: number) => previous !== undefined && isAt(previous, edge);
  if (wasAt(min) && value <= min + STICKY_SNAP) return min;
  if (wasAt(max) && value >= max - STICKY_SNAP) return max;
  if (value <= min + SNAP) return min;
  if (value >= max - SNAP) return max;
  return value;
}

export function constrainDraggedPosition(
  position: Position,
  bounds: FloaterBounds,
  previous?: Position,
): Position {
  const { maxX, maxY } = bounds;
  const { x, y } = clampToBounds(position, bounds);
  return { x: snapToEdge(x, previous?.x, 0, maxX), y: snapToEdge(y, previous?.y, 0, maxY) };
}

export const bubblesOverlap = (one: Position, other: Position) =>
  (other.x - one.x) ** 2 + (other.y - one.y) ** 2 < SPACING ** 2;

/** The first free place, from the upper right downwards and then to the left. */
export function findFreeFloaterSpot(floaters: readonly Position[], bounds: FloaterBounds): Position {
  const { maxX, maxY } = bounds;
  const start = { x: clamp(maxX - SPAWN_INSET, 0, maxX), y: clamp(SPAWN_INSET, 0, maxY) };
  for (let left = 0; left <= maxX + SPACING; left += SPACING) {
    for (let down = 0; down <= maxY + SPACING; down += SPACING) {
      const position = clampToBounds({ x: start.x - left, y: start.y + down }, bounds);
      if (!floaters.some((floater) => bubblesOverlap(floater, position))) return position;
    }
  }
  return start;
}

/** Pushes bubbles apart until none touches another, as far as the bounds leave room. */
export function separateFloaters<Floater extends Position & { id: string }>(
  floaters: readonly Floater[],
  bounds: FloaterBounds,
  { lockedIds = [] }: SettleOptions = {},
): Floater[] {
  const placed = floaters.map((floater) => clampToBounds(floater, bounds));
  const move = (index: number, x: number, y: number) => {
    const floater = placed[index]!;
    placed[index] = clampToBounds({ ...floater, x: floater.x + x, y: floater.y + y }, bounds);
  };
  repeatUntilSettled(placed.length, (i, j) => {
    const [one, other] = [placed[i]!, placed[j]!];
    const distance = Math.hypot(other.x - one.x, other.y - one.y);
    if (distance >= SPACING) return false;
    // Two bubbles at the same position are pushed apart diagonally, each pair in its own direction.
    const direction =
      distance < 0.001 ? { x: j - i, y: i % 2 ? -1 : 1 } : { x: other.x - one.x, y: other.y - one.y };
    const length = Math.hypot(direction.x, direction.y);
    const push = (SPACING - length + 0.5) / length;
    const [back, forth] = sharePush(lockedIds.includes(one.id), lockedIds.includes(other.id));
    if (back) move(i, -direction.x * push * back, -direction.y * push * back);
    if (forth) move(j, direction.x * push * forth, direction.y * push * forth);
    return back + forth > 0;
  });
  return placed;
}

/** The shares of a push that two floaters take. A locked floater does not move. */
export function sharePush(isOneLocked: boolean, isOtherLocked: boolean): [one: number, other: number] {
  if (isOneLocked) return [0, isOtherLocked ? 0 : 1];
  return isOtherLocked ? [1, 0] : [0.5, 0.5];
}

/** Calls `movePair` for every pair until nothing moves any more, or the limit of passes is reached. */
export function repeatUntilSettled(count: number, movePair: (i: number, j: number) => boolean) {
  for (let pass = 0; pass < PUSH_PASSES; pass += 1) {
    let hasMoved = false;
    for (let i = 0; i < count; i += 1)
      for (let j = i + 1; j < count; j += 1) hasMoved = movePair(i, j) || hasMoved;
    if (!hasMoved) return;
  }
}
