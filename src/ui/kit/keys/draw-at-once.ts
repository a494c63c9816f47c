import { notifyManager } from '@tanstack/react-query';
import { flushSync } from 'react-dom';
import { enterDrawn } from './focus-new-field';

/** Draws a change of what the page has read in the same turn: whoever has asked for it is in it with their next key. */
export function drawAtOnce<Result>(change: () => Result): Result {
  notifyManager.setScheduler((tell) => tell());
  try {
    return flushSync(change);
  } finally {
    notifyManager.setScheduler(queueMicrotask);
  }
}

/** The same, with the writer in a field of what has come. */
export function drawAndEnter<Result>(field: string, change: () => Result): Result {
  const result = drawAtOnce(change);
  enterDrawn(field);
  return result;
}

const presses = ['mousedown', 'click'] as const;

/** The second half of a double click is not for what has come under the pointer. */
export function ignoreSecondClick() {
  const ignore = (event: MouseEvent) => {
    if (event.detail === 2) {
      event.preventDefault();
      event.stopPropagation();
    } else for (const press of presses) window.removeEventListener(press, ignore, true);
  };
  for (const press of presses) window.addEventListener(press, ignore, true);
}
