import { buttons } from '../keys/clicks';
import { type WritingPlace, writingPlace } from '../keys/writing-place';

const isField = (element: Element | null): element is HTMLElement =>
  element instanceof HTMLElement && (element.isContentEditable || element.matches('input, textarea'));

const bars = 'header, [data-tamberlyn-context-bar]';

/** The height of the bars at the top of the window, in pixels. */
export const heightOfBars = () =>
  Number.parseFloat(getComputedStyle(document.documentElement).scrollPaddingTop) || 0;

/** Whether the caret is visible. A writer who has scrolled away from it is doing something else. */
export function isWritingInSight(): boolean {
  const field = document.activeElement;
  if (!isField(field)) return false;
  const { top, bottom } = caretIn(field);
  return bottom > (field.closest(bars) ? 0 : heightOfBars()) && top < window.innerHeight;
}

function caretIn(field: HTMLElement): DOMRect {
  const selection = getSelection();
  if (!field.isContentEditable || !selection?.rangeCount) return field.getBoundingClientRect();
  const rect = selection.getRangeAt(0).getBoundingClientRect();
  // In an empty line, the range has no height.
  const { focusNode } = selection;
  return !rect.height && focusNode instanceof Element ? focusNode.getBoundingClientRect() : rect;
}

/** The controls around a text, with the space between them. */
const tools = `${bars}, [role=toolbar], [data-editor-tools]`;

/** The text from which a pressed handle has taken the focus. */
let left: WritingPlace | undefined;

/**
 * Keeps the focus in the text when the writer presses a control with the mouse, so that their next letters go on there
 * and press nothing. If they have scrolled away, the first letter takes them back to the caret. Fields of one line are
 * left, because some are saved or completed then; only tools keep the focus in them too.
 */
export function keepFocus(event: MouseEvent) {
  const { target } = event;
  const field = document.activeElement;
  left = undefined;
  if (!(target instanceof Element) || isField(target) || !isField(field)) return;
  const pressed = target.closest(`[draggable="true"], ${buttons}, ${tools}`);
  const isKept = field.matches('input')
    ? pressed?.closest(tools) && !field.matches('[data-saved-on-blur]')
    : true;
  if (!pressed || !isKept) return;
  // The browser drags nothing after a press that the page has handled, so the focus returns when the press is over.
  if (pressed.matches('[draggable="true"]')) left = writingPlace();
  else event.preventDefault();
}

export const returnFocus = () => left?.enter();
