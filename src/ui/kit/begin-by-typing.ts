import type { KeyboardEvent } from 'react';
import { pressAgain } from './press-again';

/** For a button that adds something to write in: the first letter presses it, and stands there. */
export const beginByTyping =
  (begin: () => void) =>
  ({ nativeEvent: key }: KeyboardEvent) => {
    if (key.key.length !== 1 || key.key === ' ' || key.ctrlKey || key.metaKey || key.altKey) return;
    key.preventDefault();
    begin();
    pressAgain(key);
  };
