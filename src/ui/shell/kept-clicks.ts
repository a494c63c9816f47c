const buttons = 'button, a, label, [role=button], [role=link], [role=tab], [role^=menuitem], [role=option]';

/** In pixels: no hand is quite still, and one that moves further drags something or has thought better of it. */
const stillness = 4;

/**
 * What comes from the program can move a button away between the two halves of a click, for which the browser then does
 * nothing at all. The click is still for the button that was pressed.
 */
export function keepClicks() {
  let pressed: { button: Element; x: number; y: number } | null = null;
  const down = (event: PointerEvent) => {
    const button = event.button === 0 && event.target instanceof Element && event.target.closest(buttons);
    pressed = button ? { button, x: event.clientX, y: event.clientY } : null;
  };
  const up = ({ clientX, clientY }: PointerEvent) => {
    if (!pressed || Math.hypot(clientX - pressed.x, clientY - pressed.y) > stillness) return;
    const { button } = pressed;
    const { left, right, top, bottom } = button.getBoundingClientRect();
    const isThere = clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
    if (isThere || !button.isConnected) return;
    const click = new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1, clientX, clientY });
    // After what the browser itself makes of it.
    setTimeout(() => button.dispatchEvent(click));
  };
  window.addEventListener('pointerdown', down, true);
  window.addEventListener('pointerup', up, true);
}
