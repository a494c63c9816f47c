/**
 * Keeps the card of a lore entry clear of another popover. The card hangs at the bottom left of an anchor rectangle;
 * to move the card, the anchor is moved. All rectangles are in viewport pixels.
 */

export interface Rect {
  /**
   * `x` and `y` repeat `left` and `top`; `rectAt` keeps them equal.
   */
  x: number;
  y: number;
  top: number;
  left: number;
  right: number;
  bottom: number;
  width: number;
  height: number;
}

export interface Viewport {
  width: number;
  height: number;
}

/**
 * The default distance between a moved card and the rectangle it is put beside.
 */
const POPOVER_GAP = 12;
const POPOVER_VIEWPORT_MARGIN = 8;
const POPOVER_MIN_SEPARATION = 12;

/** The penalties of a place: per square pixel covered, per pixel too near, per pixel outside the window. */
const weights = { overlap: 1000, separation: 350, overflow: 50 };

/**
 * Derives the edges from position and size, so that the eight values cannot contradict each other.
 */
export const rectAt = (x: number, y: number, width: number, height: number): Rect => ({
  x,
  y,
  left: x,
  top: y,
  right: x + width,
  bottom: y + height,
  width,
  height,
});

const moved = ({ x, y, width, height }: Rect, byX: number, byY: number) =>
  rectAt(x + byX, y + byY, width, height);

/**
 * Rejects values that are not finite and boxes without any extent. One side may be zero, as with
 * the rectangle of a caret.
 */
export function isUsableRect(rect: Rect | null | undefined): rect is Rect {
  if (!rect) return false;
  const { x, y, top, left, right, bottom, width, height } = rect;
  return [x, y, top, left, right, bottom, width, height].every(Number.isFinite) && (width > 0 || height > 0);
}

export function elementRect(element: Element | null | undefined): Rect | null {
  if (!element) return null;
  const { x, y, width, height } = element.getBoundingClientRect();
  return rectAt(x, y, width, height);
}

/**
 * An element under a parent with `display: none` passes the style check, but its box has no size,
 * so `isUsableRect` rejects it.
 */
export function visibleElementRect(element: Element | null | undefined): Rect | null {
  if (!element || element.getAttribute('aria-hidden') === 'true') return null;
  const { display, visibility, opacity } = getComputedStyle(element);
  if (display === 'none' || visibility === 'hidden' || Number(opacity) <= 0) return null;
  const rect = elementRect(element);
  return isUsableRect(rect) ? rect : null;
}

/**
 * Rectangles that only share an edge do not intersect.
 */
export const rectsIntersect = (a: Rect, b: Rect): boolean =>
  a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;

function rectOverlapArea(a: Rect, b: Rect): number {
  const width = Math.min(a.right, b.right) - Math.max(a.left, b.left);
  const height = Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top);
  // Each side is cut off at zero before multiplying; otherwise two negative sides, from boxes that
  // are diagonally apart, would give a positive area.
  return Math.max(0, width) * Math.max(0, height);
}

/**
 * The shortest distance between two boxes, 0 if they touch or overlap. Boxes 3 pixels apart across
 * and 4 down are 5 apart.
 */
export function rectDistance(a: Rect, b: Rect): number {
  const x = Math.max(0, a.left - b.right, b.left - a.right);
  const y = Math.max(0, a.top - b.bottom, b.top - a.bottom);
  return Math.hypot(x, y);
}

/** The positions of a box that align it with a span: at its start, centred, at its end. */
const alignedPositions = (start: number, end: number, size: number): number[] => [
  start,
  start + (end - start - size) / 2,
  end - size,
];

/**
 * Adds up the pixels past each of the four edges, the margin counting as outside. A box wider than
 * the space between the margins can be charged on both sides.
 */
export function viewportOverflow(rect: Rect, viewport: Viewport, margin: number): number {
  const right = Math.max(margin, viewport.width - margin);
  const bottom = Math.max(margin, viewport.height - margin);
  return [margin - rect.left, margin - rect.top, rect.right - right, rect.bottom - bottom]
    .filter((excess) => excess > 0)
    .reduce((sum, excess) => sum + excess, 0);
}

export function clampIntoViewport(rect: Rect, viewport: Viewport, margin: number): Rect {
  // In a window 1000 wide with a margin of 8, a card of 320 starts between 8 and 672. A card too
  // large for the window starts at the margin and runs over at the far end.
  const clamp = (start: number, size: number, space: number) =>
    Math.min(Math.max(start, margin), Math.max(margin, space - size - margin));
  const x = clamp(rect.left, rect.width, viewport.width);
  const y = clamp(rect.top, rect.height, viewport.height);
  return rectAt(x, y, rect.width, rect.height);
}

interface Scoring {
  candidate: Rect;
  obstacleRect: Rect;
  viewport: Viewport;
  margin: number;
  minSeparation: number;
  /**
   * The centre of the card before the move, from which the way to the candidate is measured.
   */
  popupCenterX: number;
  popupCenterY: number;
}

/** The penalty of a place. The lowest one wins. */
export function popoverPlacementScore({
  candidate,
  obstacleRect,
  viewport,
  margin,
  minSeparation,
  popupCenterX,
  popupCenterY,
}: Scoring): number {
  // The way moved counts one point per pixel, so it mostly decides between places without other
  // penalties: one pixel too near already costs as much as a way of 350.
  const { x, y } = centre(candidate);
  return (
    rectOverlapArea(candidate, obstacleRect) * weights.overlap +
    Math.max(0, minSeparation - rectDistance(candidate, obstacleRect)) * weights.separation +
    viewportOverflow(candidate, viewport, margin) * weights.overflow +
    Math.hypot(x - popupCenterX, y - popupCenterY)
  );
}

const centre = ({ left, top, width, height }: Rect) => ({ x: left + width / 2, y: top + height / 2 });

type Side = 'left' | 'right' | 'above' | 'below';
type Point = readonly [x: number, y: number];

/** The three places on one side of a rectangle. */
function placesBeside(side: Side, around: Rect, { width, height }: Rect, gap: number): Point[] {
  // For an anchor from 300 to 320 and a card 170 high, the tops are 300, 225 and 150.
  const tops = alignedPositions(around.top, around.bottom, height);
  const lefts = alignedPositions(around.left, around.right, width);
  switch (side) {
    case 'left':
      return tops.map((y) => [around.left - width - gap, y]);
    case 'right':
      return tops.map((y) => [around.right + gap, y]);
    case 'above':
      return lefts.map((x) => [x, around.top - height - gap]);
    case 'below':
      return lefts.map((x) => [x, around.bottom + gap]);
  }
}

/** The sides of the anchor, those away from the obstacle first. */
function sidesAwayFrom(obstacle: Rect, anchor: Rect): Side[] {
  // An obstacle whose centre is level with the anchor's counts as right of it or below it. The
  // order matters only for equal scores, where the earlier place wins.
  const from = centre(anchor);
  const to = centre(obstacle);
  return [
    ...(to.x >= from.x ? (['left', 'right'] as const) : (['right', 'left'] as const)),
    ...(to.y >= from.y ? (['above', 'below'] as const) : (['below', 'above'] as const)),
  ];
}

/**
 * Gives 16 places: four alignments on each side of the obstacle. The fourth keeps the card in line
 * with the anchor's top or left edge.
 */
function placesAroundObstacle(obstacle: Rect, anchor: Rect, { width, height }: Rect, gap: number): Point[] {
  const tops = [...alignedPositions(obstacle.top, obstacle.bottom, height), anchor.top];
  const lefts = [...alignedPositions(obstacle.left, obstacle.right, width), anchor.left];
  return [
    ...tops.flatMap((y): Point[] => [
      [obstacle.left - width - gap, y],
      [obstacle.right + gap, y],
    ]),
    ...lefts.flatMap((x): Point[] => [
      [x, obstacle.top - height - gap],
      [x, obstacle.bottom + gap],
    ]),
  ];
}

interface Placement {
  anchorRect: Rect;
  /** The card as it stands now. */
  popupRect: Rect;
  obstacleRect: Rect;
  viewport: Viewport;
  gap?: number;
  margin?: number;
}

/** The anchor that puts the card clear of the obstacle; the given one when the card is clear already. */
export function placePopoverAvoiding({
  anchorRect,
  popupRect,
  obstacleRect,
  viewport,
  gap = POPOVER_GAP,
  margin = POPOVER_VIEWPORT_MARGIN,
}: Placement): Rect {
  // A larger gap raises the required distance, but a smaller one does not lower it below 12.
  const minSeparation = Math.max(POPOVER_MIN_SEPARATION, gap);
  const isClear = !rectsIntersect(popupRect, obstacleRect);
  // Returning the same object lets a caller see by identity that nothing has to move.
  if (isClear && rectDistance(popupRect, obstacleRect) >= minSeparation) return anchorRect;

  const { x: popupCenterX, y: popupCenterY } = centre(popupRect);
  const places = [
    ...sidesAwayFrom(obstacleRect, anchorRect).flatMap((side) =>
      placesBeside(side, anchorRect, popupRect, gap),
    ),
    ...placesAroundObstacle(obstacleRect, anchorRect, popupRect, gap),
  ];
  const surroundings = { obstacleRect, viewport, margin, minSeparation, popupCenterX, popupCenterY };
  let best: { rect: Rect; score: number } | undefined;
  for (const [x, y] of places) {
    // A score of NaN in first place would never be replaced, since no comparison with it is true.
    if (!Number.isFinite(x) || !Number.isFinite(y)) continue;
    // Moving a place into the window can push it back over the obstacle, so it is scored only
    // afterwards.
    const rect = clampIntoViewport(rectAt(x, y, popupRect.width, popupRect.height), viewport, margin);
    const score = popoverPlacementScore({ ...surroundings, candidate: rect });
    // The strict comparison keeps the earlier of two equal places.
    if (!best || score < best.score) best = { rect, score };
  }
  // The anchor moves by the same way as the card. If a card at top 320 fits best at 138, an anchor
  // at 300 goes to 118.
  return best
    ? moved(anchorRect, best.rect.left - popupRect.left, best.rect.top - popupRect.top)
    : anchorRect;
}
