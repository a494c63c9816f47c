import {
  clampIntoViewport,
  type Rect,
  rectAt,
  rectsIntersect,
  type Viewport,
} from '../editor/popover-placement';

const gap = 10;
const margin = 8;

/**
 * Finds the place for a card of that size: below its words if possible, and never over them. If no side has enough
 * room, the card gets the height of the larger one.
 */
export function placeCard(
  anchor: Rect,
  { width, height }: Pick<Rect, 'width' | 'height'>,
  viewport: Viewport,
): Rect {
  const below = anchor.bottom + gap;
  const above = anchor.top - height - gap;
  const right = anchor.right + gap;
  const left = anchor.left - width - gap;
  const positions = [
    [anchor.left, below],
    [anchor.left, above],
    // These places hide the rest of the line, so they are used only when the others do not fit.
    [anchor.right - width, below],
    [anchor.right - width, above],
    [right, anchor.top],
    [left, anchor.top],
    [right, anchor.bottom - height],
    [left, anchor.bottom - height],
  ] as const;
  const free = positions
    .map(([x, y]) => {
      const place = clampIntoViewport(rectAt(x, y, width, height), viewport, margin);
      return { place, shift: Math.abs(place.x - x) + Math.abs(place.y - y) };
    })
    .filter(({ place }) => !rectsIntersect(place, anchor))
    .sort((one, other) => one.shift - other.shift)[0];
  if (free) return free.place;
  const roomAbove = anchor.top - gap - margin;
  const roomBelow = viewport.height - anchor.bottom - gap - margin;
  const x = clampIntoViewport(rectAt(anchor.left, margin, width, 0), viewport, margin).x;
  return roomBelow >= roomAbove ? rectAt(x, below, width, roomBelow) : rectAt(x, margin, width, roomAbove);
}
