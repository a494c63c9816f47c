import type { MouseEvent } from 'react';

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

/**
 * Keeps the focus in the text when the writer clicks a button in a bar or of a scene. If they have scrolled away, their
 * next letter takes them back to the caret. React also sends the events of menus that the bar has opened. They are
 * ignored. A field that is saved when it loses the focus is left.
 */
export function keepFocus(event: MouseEvent<HTMLElement>) {
  const { target, currentTarget } = event;
  const isOnBar = target instanceof Element && currentTarget.contains(target) && !isField(target);
  const field = document.activeElement;
  if (isOnBar && isField(field) && !field.matches('[data-saved-on-blur]')) event.preventDefault();
}
