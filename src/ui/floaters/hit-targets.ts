/*
 * Flattens a floater's position and the rectangles of its layout into one record of numbered areas
 * for mouse events. The bubble and its close button are present in each record, while the other
 * parts appear only when the layout has them.
 */
import type { FloaterHitTarget } from '#shared/records/windows';
import { BUBBLE_SIZE } from './bubbles';
import type { OverlayFloater } from './floaters';
import type { FloaterLayout, FloaterRect } from './layout';

/** The areas in which a floater takes mouse events. The program passes all other events to the page below. */
export function toHitTarget({ id, x, y }: OverlayFloater, layout: FloaterLayout): FloaterHitTarget {
  return {
    id,
    x,
    y,
    size: BUBBLE_SIZE,
    ...named('hit', layout.hitTargetRect),
    closeX: layout.closeButtonRect.left,
    closeY: layout.closeButtonRect.top,
    closeSize: layout.closeButtonRect.width,
    ...named('collapse', layout.collapseButtonRect),
    ...named('toggle', layout.toggleButtonRect),
    ...named('dialogue', layout.dialogueButtonRect),
    ...named('chat', layout.chatButtonRect),
    ...named('card', layout.cardRect),
    resizeHandles: layout.resizeHandleRects,
  };
}

function named(part: string, rect: FloaterRect | null): Partial<FloaterHitTarget> {
  // Spreading an empty object adds no keys, so an absent part has no fields at all.
  if (!rect) return {};
  const { left, top, width, height } = rect;
  // For "card" the keys are `cardX`, `cardY`, `cardWidth` and `cardHeight`, so `part` must match
  // the field names of `FloaterHitTarget`.
  return { [`${part}X`]: left, [`${part}Y`]: top, [`${part}Width`]: width, [`${part}Height`]: height };
}
