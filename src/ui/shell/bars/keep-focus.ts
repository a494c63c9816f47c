import type { MouseEvent } from 'react';

const fields = 'input, textarea, [contenteditable]';

/**
 * For a bar's presses of the mouse: who clicks a button there goes on writing where they were. What the bar has
 * opened floats over the page, and yet its events pass through here.
 */
export function keepFocus(event: MouseEvent<HTMLElement>) {
  const { target, currentTarget } = event;
  const isOnBar = target instanceof Element && currentTarget.contains(target) && !target.closest(fields);
  if (isOnBar && document.activeElement?.matches(fields)) event.preventDefault();
}
