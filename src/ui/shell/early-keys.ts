import { pressAgain } from './press-again';

/**
 * A place to write appears a moment after the writer has asked for it, and they are typing by then. What they type is
 * kept, and written as soon as they can be.
 */
let early: KeyboardEvent[] = [];

const textFields = 'input, textarea, [contenteditable="true"]';
const isKept = (key: string) => key.length === 1 || key === 'Enter' || key === 'Backspace';

export const isWriting = () => Boolean(document.activeElement?.matches(textFields));

function keep(event: KeyboardEvent) {
  if (isWriting() || event.ctrlKey || event.altKey || event.metaKey || !isKept(event.key)) return;
  // The button that was pressed last would take Enter and the space for itself.
  event.preventDefault();
  event.stopPropagation();
  if (!event.repeat) early.push(event);
}

/** Call it when the writer has asked for a new place: what they type from here on is for that one. */
export function keepEarlyKeys() {
  forgetEarlyKeys();
  (document.activeElement as HTMLElement | null)?.blur();
  window.addEventListener('keydown', keep, true);
  // Whoever clicks somewhere else means to write there.
  window.addEventListener('pointerdown', forgetEarlyKeys, true);
}

export function forgetEarlyKeys() {
  early = [];
  window.removeEventListener('keydown', keep, true);
  window.removeEventListener('pointerdown', forgetEarlyKeys, true);
}

/** Types into the field that has the focus now, and wherever its keys lead. */
export function typeEarlyKeys() {
  const keys = early;
  forgetEarlyKeys();
  for (const key of keys) pressAgain(key);
}
