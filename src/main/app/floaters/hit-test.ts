/*
 * Decides what lies under the mouse, and turns the unchecked data of the overlay page into the
 * targets for that. `readHitTargets` runs once per update and `hitTestFloaters` on each test, so
 * the test can rely on numbers and on sizes of at least 1. Both use the part names to build field
 * names such as `chatX` and `chatWidth`. Points and targets must share one origin; `OverlayMouse`
 * subtracts `safeTop` first.
 */
import type { FloaterHitTarget, FloaterHover, FloaterResizeHandle } from '#shared/records/windows';

/**
 * `OverlayMouse` also takes the keys of this object as the list of fields to compare, so a field
 * left out here would change unnoticed.
 */
export const NO_HOVER: FloaterHover = {
  closeFloaterId: null,
  collapseFloaterId: null,
  toggleFloaterId: null,
  dialogueFloaterId: null,
  chatFloaterId: null,
};

interface FloaterHoverState extends FloaterHover {
  /**
   * True over any part of a floater, also where no button is. The mouse then goes to the floaters
   * instead of the manuscript.
   */
  overTarget: boolean;
}

/** The rectangles of a floater. `hit` is its body, the bubble with the bar, and `card` the lore text below. */
const PARTS = ['hit', 'collapse', 'toggle', 'dialogue', 'chat', 'card'] as const;
type Part = (typeof PARTS)[number];

/** The buttons of a floater. If two of them overlap, the earlier one in this list counts. */
const BUTTONS: [part: Part | 'close', hover: keyof FloaterHover][] = [
  ['close', 'closeFloaterId'],
  ['collapse', 'collapseFloaterId'],
  ['toggle', 'toggleFloaterId'],
  ['dialogue', 'dialogueFloaterId'],
  ['chat', 'chatFloaterId'],
];

/** Finds the button at a point, or else whether any floater is there. Of two equal buttons, the one on top counts. */
export function hitTestFloaters(x: number, y: number, floaters: FloaterHitTarget[]): FloaterHoverState {
  // Later floaters lie on top, so the search starts at the end of the list.
  const fromTop = floaters.toReversed();
  // Buttons are the outer loop, so the button of a lower floater wins over the body of a higher
  // one, and a lower close button over a higher chat button.
  for (const [part, hover] of BUTTONS) {
    const floater = fromTop.find((candidate) => isInPart(candidate, part, x, y));
    if (floater) return { ...NO_HOVER, overTarget: true, [hover]: floater.id };
  }
  const overTarget = floaters.some(
    (floater) =>
      isInPart(floater, 'hit', x, y) ||
      isInBubble(floater, x, y) ||
      floater.resizeHandles?.some((handle) =>
        isInside(x, y, handle.x, handle.y, handle.width, handle.height),
      ) ||
      isInPart(floater, 'card', x, y),
  );
  return { ...NO_HOVER, overTarget };
}

/**
 * The close button is a square with a single size; the other parts have a width and a height.
 */
function isInPart(floater: FloaterHitTarget, part: Part | 'close', x: number, y: number): boolean {
  const [left, top] = [floater[`${part}X`], floater[`${part}Y`]];
  if (part === 'close') return isInside(x, y, left, top, floater.closeSize, floater.closeSize);
  return isInside(x, y, left, top, floater[`${part}Width`], floater[`${part}Height`]);
}

function isInside(
  x: number,
  y: number,
  left?: number,
  top?: number,
  width?: number,
  height?: number,
): boolean {
  // A part with a missing field is not shown and cannot be hit. The edges below count as inside.
  if (left === undefined || top === undefined || width === undefined || height === undefined) return false;
  return x >= left && x <= left + width && y >= top && y <= top + height;
}

/** Tests the round bubble, for floaters that have no `hit` rectangle. */
function isInBubble({ x: left, y: top, size }: FloaterHitTarget, x: number, y: number): boolean {
  // `x` and `y` are the corner of the square around the bubble, so the radius is added to reach
  // its centre.
  const radius = size / 2;
  return (x - left - radius) ** 2 + (y - top - radius) ** 2 <= radius ** 2;
}

const PLACES = ['close', ...PARTS].flatMap((part) => [`${part}X`, `${part}Y`]);
const SIZES = ['closeSize', ...PARTS.flatMap((part) => [`${part}Width`, `${part}Height`])];
const HANDLES: unknown[] = ['n', 's', 'e', 'w', 'ne', 'nw', 'se', 'sw'] satisfies FloaterResizeHandle[];

type Sent = Record<string, unknown>;

const isRecord = (value: unknown): value is Sent =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
/**
 * Text that is no number gives NaN, which becomes 0.
 */
const toNumber = (value: unknown) => Number(value) || 0;
export const toHeight = (value: unknown) => Math.max(0, toNumber(value));
/**
 * At least 1, so that a part with size 0 can still be hit.
 */
const toSize = (value: unknown) => Math.max(1, toNumber(value));

export function readHitTargets(floaters: unknown): FloaterHitTarget[] {
  return Array.isArray(floaters) ? floaters.filter(isRecord).map(readHitTarget) : [];
}

function readHitTarget(payload: Sent): FloaterHitTarget {
  // Keeps only fields that were sent as numbers. The others stay absent instead of becoming 0,
  // which would place a hidden button at the corner.
  const numbers = (fields: string[], read: (value: unknown) => number) =>
    Object.fromEntries(
      fields.flatMap((field) => (typeof payload[field] === 'number' ? [[field, read(payload[field])]] : [])),
    );
  return {
    id: typeof payload.id === 'string' ? payload.id : '',
    x: toNumber(payload.x),
    y: toNumber(payload.y),
    size: toSize(payload.size),
    ...numbers(PLACES, toNumber),
    ...numbers(SIZES, toSize),
    ...(Array.isArray(payload.resizeHandles) && {
      resizeHandles: payload.resizeHandles.filter(isRecord).map((handle) => ({
        id: (HANDLES.includes(handle.id) ? handle.id : 'se') as FloaterResizeHandle,
        x: toNumber(handle.x),
        y: toNumber(handle.y),
        width: toSize(handle.width),
        height: toSize(handle.height),
      })),
    }),
  };
}
