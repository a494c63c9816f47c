import type { PointerEvent } from 'react';
import type { FloaterResizeHandle } from '#shared/records/windows';
import type { OverlayFloater } from './floaters';
import { hasFloaterLabel } from './floaters';
import type { FloaterRect } from './layout';
import type { FloaterOverlay } from './overlay';

/** In pixels: a press that moves no further is a click. */
const STILL = 4;

/** Follows the pointer until it is let go, wherever it goes. */
function followPointer(
  overlay: FloaterOverlay,
  { clientX, clientY }: PointerEvent,
  move: (dx: number, dy: number) => void,
  release?: () => void,
) {
  const onMove = (event: globalThis.PointerEvent) => move(event.clientX - clientX, event.clientY - clientY);
  const end = () => {
    document.removeEventListener('pointermove', onMove);
    document.removeEventListener('pointerup', end);
    document.removeEventListener('pointercancel', end);
    overlay.holdMouse(false);
    release?.();
  };
  document.addEventListener('pointermove', onMove);
  document.addEventListener('pointerup', end);
  document.addEventListener('pointercancel', end);
  overlay.holdMouse(true);
}

/** Moves a floater; a click on a small one opens its bar. */
export function useFloaterDrag({ id }: OverlayFloater, overlay: FloaterOverlay) {
  return {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return;
      event.preventDefault();
      overlay.bringToFront(id);
      const start = overlay.find(id);
      if (!start) return;
      let hasMoved = false;
      followPointer(
        overlay,
        event,
        (dx, dy) => {
          hasMoved ||= Math.hypot(dx, dy) > STILL;
          if (hasMoved) overlay.drag(id, { x: start.x + dx, y: start.y + dy });
        },
        () => {
          if (!hasMoved && start.mode === 'minimal' && hasFloaterLabel(start)) overlay.setMode(id, 'compact');
        },
      );
    },
  };
}

/** The card is centred on its bar: a side follows the pointer when the card grows on both. */
export function resizeFloater(
  event: PointerEvent,
  { id }: OverlayFloater,
  card: FloaterRect,
  handle: FloaterResizeHandle,
  overlay: FloaterOverlay,
) {
  event.preventDefault();
  event.stopPropagation();
  const across = handle.includes('e') ? 2 : handle.includes('w') ? -2 : 0;
  const down = handle.includes('s') ? 1 : handle.includes('n') ? -1 : 0;
  overlay.bringToFront(id);
  followPointer(overlay, event, (dx, dy) =>
    overlay.resize(id, card.width + dx * across, card.height + dy * down),
  );
}
