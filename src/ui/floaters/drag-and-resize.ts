import type { PointerEvent } from 'react';
import type { FloaterResizeHandle } from '#shared/records/windows';
import { followPointer } from '../kit/follow-pointer';
import type { OverlayFloater } from './floaters';
import type { FloaterRect } from './layout';
import type { FloaterOverlay } from './overlay';

/** The distance in pixels up to which a press counts as a click, not as a drag. */
const CLICK_TOLERANCE = 4;

function drag(
  overlay: FloaterOverlay,
  { clientX, clientY }: PointerEvent,
  move: (dx: number, dy: number) => void,
  release?: () => void,
) {
  followPointer(
    (event) => move(event.clientX - clientX, event.clientY - clientY),
    () => {
      overlay.captureMouse(false);
      release?.();
    },
  );
  overlay.captureMouse(true);
}

/** Drags a floater. A click on a closed one opens its bar. */
export function dragFloater(event: PointerEvent, id: string, overlay: FloaterOverlay) {
  if (event.button !== 0) return;
  overlay.bringToFront(id);
  const { x, y, mode } = overlay.find(id)!;
  let hasMoved = false;
  drag(
    overlay,
    event,
    (dx, dy) => {
      hasMoved ||= Math.hypot(dx, dy) > CLICK_TOLERANCE;
      if (hasMoved) overlay.drag(id, { x: x + dx, y: y + dy });
    },
    () => {
      if (!hasMoved && mode === 'minimal') overlay.setMode(id, 'compact');
    },
  );
}

/** Resizes a card. It is centred on its bar, so its width changes by twice the distance that the pointer moves. */
export function resizeFloater(
  event: PointerEvent,
  { id }: OverlayFloater,
  card: FloaterRect,
  handle: FloaterResizeHandle,
  overlay: FloaterOverlay,
) {
  event.stopPropagation();
  const across = handle.includes('e') ? 2 : handle.includes('w') ? -2 : 0;
  const down = handle.includes('s') ? 1 : handle.includes('n') ? -1 : 0;
  overlay.bringToFront(id);
  drag(overlay, event, (dx, dy) => overlay.resize(id, card.width + dx * across, card.height + dy * down));
}
