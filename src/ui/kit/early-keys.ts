import { pressAgain } from './press-again';

/**
 * A place to write appears a moment after the writer has asked for it, and they are typing by then. What they type is
 * kept, and written as soon as they can be.
 */
export interface Wish {
  keys: KeyboardEvent[];
}

/** What the writer has asked for last: it takes the keys for as long as they wait for it. */
let latest: Wish = { keys: [] };
let isAwaited = false;

const textFields = 'input, textarea, [contenteditable="true"]';
const isKept = (key: string) => key.length === 1 || key === 'Enter' || key === 'Backspace';

export const isText = (element: Element | null) => Boolean(element?.matches(textFields));
export const isWriting = () => isText(document.activeElement);

function keep(event: KeyboardEvent) {
  // The place can have the focus before anybody has looked for it. What was typed first goes there first.
  if (isWriting()) typeEarlyKeys(document.activeElement as HTMLElement);
  // That may have led on to a place that is still to come.
  if (isWriting() || !isAwaited) return;
  // Whoever goes to a button by the keyboard means to press that one.
  if (event.key === 'Tab' && !latest.keys.length) return stopKeeping();
  if (event.ctrlKey || event.altKey || event.metaKey || !isKept(event.key)) return;
  // The button that was pressed last would take Enter and the space for itself.
  event.preventDefault();
  event.stopPropagation();
  if (!event.repeat) latest.keys.push(event);
}

/** Call it when the writer has asked for a new place: what they type from here on is for that one. */
export function keepEarlyKeys() {
  latest = { keys: [] };
  isAwaited = true;
  (document.activeElement as HTMLElement | null)?.blur();
  window.addEventListener('keydown', keep, true);
  window.addEventListener('mousedown', leaveByClick, true);
}

export const latestWish = () => latest;

/** Whoever clicks somewhere else means to write there from now on. The second half of a double click is no click of its own. */
function leaveByClick({ detail }: MouseEvent) {
  if (detail < 2) stopKeeping();
}

function stopKeeping() {
  isAwaited = false;
  window.removeEventListener('keydown', keep, true);
  window.removeEventListener('mousedown', leaveByClick, true);
}

export function forgetEarlyKeys() {
  latest.keys = [];
  stopKeeping();
}

/** Types into the new place, and wherever its keys lead. Who writes elsewhere by now goes on there. */
export function typeEarlyKeys(field: HTMLElement, enter = () => field.focus({ preventScroll: true })) {
  const { keys } = latest;
  forgetEarlyKeys();
  if (!keys.length) return;
  const type = () => {
    for (const key of keys) pressAgain(key);
  };
  if (document.activeElement === field) type();
  else writeIn({ field, enter }, type);
}

export interface WritingPlace {
  field: HTMLElement;
  enter: () => void;
}

/** Where the writer is now, with their caret: a text that gets the focus from a script begins at its start. */
export function writingPlace(): WritingPlace | undefined {
  if (!isWriting()) return undefined;
  const field = document.activeElement as HTMLElement;
  const selection = getSelection()!;
  // It goes along when the text changes.
  const caret = selection.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  const enter = () => {
    field.focus({ preventScroll: true });
    if (!caret || !field.contains(caret.startContainer)) return;
    selection.removeAllRanges();
    selection.addRange(caret);
    // The text's editor would hear of it only after the next key.
    document.dispatchEvent(new Event('selectionchange'));
  };
  return { field, enter };
}

/** Writes where the writer was, and leaves them where they are. Answers what `write` does, if that takes time. */
export function writeIn(place: WritingPlace, write: () => unknown) {
  const present = writingPlace();
  place.enter();
  const writing = write();
  if (writing instanceof Promise) return writing.finally(() => present?.enter());
  present?.enter();
}
