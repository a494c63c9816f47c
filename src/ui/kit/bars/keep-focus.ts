import type { MouseEvent } from 'react';

const isField = (element: Element | null) =>
  element instanceof HTMLElement && (element.isContentEditable || element.matches('input, textarea'));

/**
 * For a bar's presses of the mouse: who clicks a button there goes on writing where they were. What the bar has
 * opened floats over the page, and yet its events pass through here.
 */
export function keepFocus(event: MouseEvent<HTMLElement>) {
  const { target, currentTarget } = event;
  const isOnBar = target instanceof Element && currentTarget.contains(target) && !isField(target);
  if (isOnBar && isField(document.activeElement)) event.preventDefault();
}
