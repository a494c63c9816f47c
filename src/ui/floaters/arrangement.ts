import {
  bubblesOverlap,
  clampToBounds,
  type FloaterBounds,
  isAt,
  repeatUntilSettled,
  type SettleOptions,
  separateFloaters,
  sharePush,
} from './bubbles';
import { canChatWithCharacter, hasFloaterLabel, hasFloaterPreview, type OverlayFloater } from './floaters';
import {
  CARD,
  computeFloaterLayout,
  desiredCompactBarWidth,
  type FloaterLayout,
  type FloaterRect,
  measureLabelWidth,
} from './layout';

/** The space in which floaters can be placed, and the font of their labels. */
export interface FloaterArea {
  bounds: FloaterBounds;
  font: string;
}

/** The mode that can be shown: a card needs an entry, a bar needs a label. */
function effectiveMode(floater: OverlayFloater) {
  if (floater.mode === 'extended' && hasFloaterPreview(floater)) return 'extended';
  return floater.mode === 'compact' && hasFloaterLabel(floater) ? 'compact' : 'minimal';
}

export function layoutFloater(floater: OverlayFloater, { bounds, font }: FloaterArea): FloaterLayout {
  const mode = effectiveMode(floater);
  const canChat = canChatWithCharacter(floater);
  const buttons = { showDialogueButton: canChat, showChatButton: canChat };
  const hasBar = mode !== 'minimal' && hasFloaterLabel(floater);
  return computeFloaterLayout({
    mode,
    x: floater.x,
    y: floater.y,
    bounds,
    ...buttons,
    desiredCompactWidth: hasBar
      ? desiredCompactBarWidth(measureLabelWidth(floater.label!, font), buttons)
      : null,
    desiredExtendedWidth: floater.extendedWidth,
    desiredExtendedHeight: floater.extendedHeight,
    previousSide: floater.compactSide,
  });
}

/** Moves a floater into the area, and completes its sizes. A closed floater remembers the side of its bar. */
function normalizeFloater(floater: OverlayFloater, area: FloaterArea): OverlayFloater {
  const placed = clampToBounds(floater, area.bounds);
  const { mode, side } = layoutFloater(placed, area);
  return {
    ...placed,
    mode,
    compactSide: mode === 'minimal' ? (placed.compactSide ?? side) : side,
    extendedWidth: Math.max(CARD.minWidth, placed.extendedWidth ?? CARD.width),
    extendedHeight: Math.max(CARD.minHeight, placed.extendedHeight ?? CARD.height),
  };
}

/** Moves floaters apart, first by their bubbles and then by their bars. Locked ones stay. */
export function settleFloaters(
  floaters: readonly OverlayFloater[],
  area: FloaterArea,
  options: SettleOptions = {},
): OverlayFloater[] {
  return resolveFloaterOverlaps(separateFloaters(floaters, area.bounds, options), area, options);
}

function resolveFloaterOverlaps(
  floaters: readonly OverlayFloater[],
  area: FloaterArea,
  { lockedIds = [] }: SettleOptions = {},
): OverlayFloater[] {
  const placed = floaters.map((floater) => normalizeFloater(floater, area));
  const hits = placed.map((floater) => layoutFloater(floater, area).hitTargetRect);
  const move = (index: number, axis: Axis, distance: number) => {
    const floater = placed[index]!;
    placed[index] = normalizeFloater({ ...floater, [axis]: floater[axis] + distance }, area);
    hits[index] = layoutFloater(placed[index]!, area).hitTargetRect;
  };
  repeatUntilSettled(placed.length, (i, j) => {
    const [one, other] = [placed[i]!, placed[j]!];
    const [back, forth] = sharePush(lockedIds.includes(one.id), lockedIds.includes(other.id));
    const push = choosePush([one, hits[i]!], [other, hits[j]!], area.bounds, { back, forth });
    if (!push) return false;
    if (back) move(i, push.axis, -push.distance * back);
    if (forth) move(j, push.axis, push.distance * forth);
    return back + forth > 0;
  });
  // With many floaters, some may still overlap after the last pass. They move to the nearest free position.
  for (const [index, floater] of placed.entries()) {
    const others = placed.toSpliced(index, 1);
    const otherHits = hits.toSpliced(index, 1);
    if (lockedIds.includes(floater.id) || !otherHits.some((hit) => rectsOverlap(hit, hits[index]!))) continue;
    placed[index] = moveToNearestFreePosition(floater, others, otherHits, area);
    hits[index] = layoutFloater(placed[index]!, area).hitTargetRect;
  }
  return placed;
}

const rectsOverlap = (one: FloaterRect, other: FloaterRect) =>
  one.left < other.left + other.width &&
  other.left < one.left + one.width &&
  one.top < other.top + other.height &&
  other.top < one.top + one.height;

/** The distance between two tested positions, in pixels. */
const SEARCH_STEP = 20;

/** Returns the floater unchanged when the window is full. */
function moveToNearestFreePosition(
  floater: OverlayFloater,
  others: OverlayFloater[],
  otherHits: FloaterRect[],
  area: FloaterArea,
): OverlayFloater {
  let nearest = { floater, distance: Number.POSITIVE_INFINITY };
  for (let x = 0; x <= area.bounds.maxX; x += SEARCH_STEP)
    for (let y = 0; y <= area.bounds.maxY; y += SEARCH_STEP) {
      const distance = Math.hypot(x - floater.x, y - floater.y);
      if (distance >= nearest.distance || others.some((other) => bubblesOverlap({ x, y }, other))) continue;
      const moved = normalizeFloater({ ...floater, x, y }, area);
      const { hitTargetRect } = layoutFloater(moved, area);
      if (!otherHits.some((hit) => rectsOverlap(hit, hitTargetRect))) nearest = { floater: moved, distance };
    }
  return nearest.floater;
}

type Axis = 'x' | 'y';

/** The direction and distance in which to push two floaters apart, or null when they do not overlap. */
function choosePush(
  [one, hit]: [OverlayFloater, FloaterRect],
  [other, otherHit]: [OverlayFloater, FloaterRect],
  { maxX, maxY }: FloaterBounds,
  moving: { back: number; forth: number },
): { axis: Axis; distance: number } | null {
  const along = (axis: Axis) => {
    const [start, length] = axis === 'x' ? (['left', 'width'] as const) : (['top', 'height'] as const);
    const max = axis === 'x' ? maxX : maxY;
    const overlap =
      Math.min(hit[start] + hit[length], otherHit[start] + otherHit[length]) -
      Math.max(hit[start], otherHit[start]);
    const direction = otherHit[start] + otherHit[length] / 2 >= hit[start] + hit[length] / 2 ? 1 : -1;
    // The floaters are pushed in opposite directions.
    const roomOf = (floater: OverlayFloater, way: number) => (way > 0 ? max - floater[axis] : floater[axis]);
    const room = (moving.back ? roomOf(one, -direction) : 0) + (moving.forth ? roomOf(other, direction) : 0);
    const areAtOneEdge = [0, max].some((edge) => [one, other].every((floater) => isAt(floater[axis], edge)));
    return { axis, overlap, distance: direction * (overlap + 1), hasRoom: room >= overlap + 1, areAtOneEdge };
  };
  const [x, y] = [along('x'), along('y')];
  if (x.overlap <= 0 || y.overlap <= 0) return null;
  // Two floaters at the same edge of the window are pushed along this edge.
  if (y.areAtOneEdge && x.hasRoom) return x;
  if (x.areAtOneEdge && y.hasRoom) return y;
  return x.hasRoom && (!y.hasRoom || x.overlap <= y.overlap) ? x : y;
}
