/** A double click whose first half has replaced the button under the pointer. Its second half must not press the new one. */

const buttons =
  'button, a, label, [role=button], [role=link], [role=tab], [role^=menuitem], [role=option], .MuiChip-deleteIcon';

/** The last press on a button, with the label that the writer has read. */
let pressed: { label?: string | null } | undefined;

const buttonAt = (target: EventTarget | null) => (target instanceof Element ? target.closest(buttons) : null);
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
