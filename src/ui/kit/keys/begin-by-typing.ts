import type { KeyboardEvent } from 'react';

/**
 * For a button that adds a text and puts the writer there: a letter presses it, and the browser then types it there.
 */
export const beginByTyping =
  (begin: () => void) =>
  ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) => {
    if (key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey) begin();
  };
