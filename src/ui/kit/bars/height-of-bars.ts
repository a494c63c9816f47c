import { isText } from '../keys/last-place';

/** The bars at the top of the window. */
export const bars = 'header, [data-tamberlyn-context-bar]';

/** The height of these bars in pixels. */
export const heightOfBars = () =>
  Number.parseFloat(getComputedStyle(document.documentElement).scrollPaddingTop) || 0;

/** Whether the caret is visible. A writer who has scrolled away from it is doing something else. */
export function isWritingInSight(): boolean {
  const field = document.activeElement;
  if (!isText(field)) return false;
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
