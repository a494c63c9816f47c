/** Finds the button that the writer means when the page changes under the pointer. */

export const buttons =
  'button, a, label, [role=button], [role=link], [role=tab], [role^=menuitem], [role=option], .MuiChip-deleteIcon';

/** The last press on a button, with the label that the writer has read. */
let pressed: { label?: string | null } | undefined;

export const buttonAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest(buttons) : null;
const labelOf = (button: Element | null) => button && (button.ariaLabel ?? button.textContent);

export function rememberPress({ button: mouseButton, target }: MouseEvent) {
  const button = mouseButton === 0 ? buttonAt(target) : null;
  pressed = button ? { label: labelOf(button) } : undefined;
}

/** Ignores the second half of a double click on a button that has added or deleted something. */
export function ignoreSecondClick() {
  // No button has this label, so the next click is a stray one.
  if (pressed) pressed.label = undefined;
}

/** Whether this is the second half of a double click, and the first half has put another button or text in its place. */
export const isStrayClick = ({ detail, target }: MouseEvent): boolean =>
  detail === 2 && pressed !== undefined && labelOf(buttonAt(target)) !== pressed.label;

/** The distance in pixels by which the hand may move during a click. */
const clickTolerance = 4;
let pressedAt = { x: 0, y: 0 };

/**
 * Lets a pressed button keep the pointer. Without it, a button that the layout moves away would get no click. The pressed
 * part of the button gets the pointer, because a menu item may contain a switch.
 */
export function holdPointer({ target, pointerId, clientX: x, clientY: y }: PointerEvent) {
  pressedAt = { x, y };
  if (buttonAt(target)) (target as Element).setPointerCapture(pointerId);
}

/** Takes the pointer from a pressed button that the writer has left. */
export function releasePointer({ target, pointerId, clientX, clientY }: PointerEvent) {
  const hasLeft = Math.hypot(clientX - pressedAt.x, clientY - pressedAt.y) > clickTolerance;
  if (hasLeft && target instanceof Element) target.releasePointerCapture(pointerId);
}
