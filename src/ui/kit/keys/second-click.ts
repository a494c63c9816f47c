import { type MouseEvent, useRef } from 'react';

/**
 * For what holds buttons that give way to others when they are pressed. Who clicks twice wants it once: the second
 * click is not for the button that has come under the pointer meanwhile. `shown` says which ones are there.
 */
export function useSecondClick(shown: unknown) {
  const pressed = useRef(shown);
  return {
    onClickCapture(event: MouseEvent) {
      if (event.detail === 1) pressed.current = shown;
      if (event.detail === 2 && pressed.current !== shown) event.stopPropagation();
    },
  };
}
