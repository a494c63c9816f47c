import { notifyManager } from '@tanstack/react-query';
import { flushSync } from 'react-dom';
import { focusField } from './focus-new-field';

/** Renders a change of the page's data before it returns, so that the writer's next key already finds the result. */
export function drawAtOnce<Result>(change: () => Result): Result {
  notifyManager.setScheduler((notify) => notify());
  try {
    return flushSync(change);
  } finally {
    notifyManager.setScheduler(queueMicrotask);
  }
}

export function drawAndFocus<Result>(field: string, change: () => Result): Result {
  const result = drawAtOnce(change);
  focusField(field);
  return result;
}
