const buttons = 'button, a, label, [role=button], [role=link], [role=tab], [role^=menuitem], [role=option]';

/** The distance in pixels up to which a press counts as a click. A longer one is a drag or a cancelled click. */
const stillness = 4;

/**
 * Repeats clicks that the browser has dropped. New data may move a button while the mouse is pressed on it. The mouse
 * is then released outside of the button, and the browser sends no click.
 */
export function repeatMissedClicks() {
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
    // Runs after the browser's own events for the release.
    setTimeout(() => button.dispatchEvent(click));
  };
  window.addEventListener('pointerdown', down, true);
  window.addEventListener('pointerup', up, true);
}
