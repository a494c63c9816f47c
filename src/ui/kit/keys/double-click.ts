import { type MouseEvent as ReactMouseEvent, useRef } from 'react';

/**
 * Props for the element around buttons that are replaced when they are pressed. The second half of a double click would
 * press the new button, so it is ignored. `shown` must change whenever the buttons do.
 */
export function useDoubleClickGuard(shown: unknown) {
  const pressed = useRef(shown);
  return {
    onClickCapture(event: ReactMouseEvent) {
      if (event.detail === 1) pressed.current = shown;
      if (event.detail === 2 && pressed.current !== shown) event.stopPropagation();
    },
  };
}

const presses = ['mousedown', 'click'] as const;

/** Ignores the second half of a double click, which would hit whatever the first half has brought under the pointer. */
export function ignoreSecondClick() {
  const ignore = (event: MouseEvent) => {
    if (event.detail === 2) {
      event.preventDefault();
      event.stopPropagation();
    } else for (const press of presses) window.removeEventListener(press, ignore, true);
  };
  for (const press of presses) window.addEventListener(press, ignore, true);
}
