import type { MouseEvent } from 'react';

const isField = (element: Element | null): element is HTMLElement =>
  element instanceof HTMLElement && (element.isContentEditable || element.matches('input, textarea'));

const bars = 'header, [data-tamberlyn-context-bar]';

/** In pixels: how much of the window's top the bars cover. The page that has them scrolls to below them. */
export const coveredByBars = () =>
  Number.parseFloat(getComputedStyle(document.documentElement).scrollPaddingTop) || 0;

/** Whether the writer sees where they are writing. Whoever has scrolled away from there is doing something else. */
export function isWritingInSight(): boolean {
  const field = document.activeElement;
  if (!isField(field)) return false;
  const { top, bottom } = caretIn(field);
  return bottom > (field.closest(bars) ? 0 : coveredByBars()) && top < window.innerHeight;
}

/** The caret, or the words that are marked. */
function caretIn(field: HTMLElement): DOMRect {
  const selection = getSelection();
  if (!field.isContentEditable || !selection?.rangeCount) return field.getBoundingClientRect();
  const place = selection.getRangeAt(0).getBoundingClientRect();
  // In an empty line a caret has no height.
  const { focusNode } = selection;
  return !place.height && focusNode instanceof Element ? focusNode.getBoundingClientRect() : place;
}

/**
 * For a bar's presses of the mouse: who clicks a button there goes on writing where they were, and is taken back there by
 * the next letter if they have scrolled away. Whoever clicks a button of a scene is at that scene, and stays in another
 * text only as long as they see their place in it. What the bar has opened floats over the page, and yet its events pass
 * through here.
 */
export function keepFocus(event: MouseEvent<HTMLElement>) {
  const { target, currentTarget } = event;
  const isOnBar = target instanceof Element && currentTarget.contains(target) && !isField(target);
  const isOfScene = currentTarget.closest('[data-scene-id]');
  const isWriting = isOfScene ? isWritingInSight() : isField(document.activeElement);
  if (isOnBar && isWriting) event.preventDefault();
}
