/** Finds the button that the writer means when the page changes under the pointer. */

const buttons =
  'button, a, label, [role=button], [role=link], [role=tab], [role^=menuitem], [role=option], .MuiChip-deleteIcon';

/** The distance in pixels up to which a press counts as a click. A longer one is a drag or a cancelled click. */
const clickTolerance = 4;

/** The last press on a button, with the label that the writer has read. */
let press: { button: Element; label?: string | null; x: number; y: number } | undefined;

const buttonAt = (target: EventTarget | null) => (target instanceof Element ? target.closest(buttons) : null);
const labelOf = (button: Element | null) => button && (button.ariaLabel ?? button.textContent);

export function rememberPress({ button: mouseButton, target, clientX: x, clientY: y }: MouseEvent) {
  const button = mouseButton === 0 ? buttonAt(target) : null;
  press = button ? { button, label: labelOf(button), x, y } : undefined;
}

/** Ignores the second half of a double click on a button that has added or deleted something. */
export function ignoreSecondClick() {
  // No button has this label, so the next click is a stray one.
  if (press) press.label = undefined;
}

/** Whether this is the second half of a double click, and the first half has put another button or text in its place. */
export const isStrayClick = ({ detail, target }: MouseEvent): boolean =>
  detail === 2 && press !== undefined && labelOf(buttonAt(target)) !== press.label;

/**
 * Clicks a button that new data has moved away while the mouse was pressed on it. The mouse is then released outside of
 * the button, and the browser sends no click.
 */
export function clickMovedButton({ detail, clientX, clientY }: MouseEvent) {
  // The first half of a double click may have moved the button itself, by adding something above it.
  if (detail > 1) return;
  if (!press?.button.isConnected || Math.hypot(clientX - press.x, clientY - press.y) > clickTolerance) return;
  const { button } = press;
  const { left, right, top, bottom } = button.getBoundingClientRect();
  if (clientX >= left && clientX <= right && clientY >= top && clientY <= bottom) return;
  const click = new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1, clientX, clientY });
  // Runs after the browser's own events for the release.
  setTimeout(() => button.dispatchEvent(click));
}
