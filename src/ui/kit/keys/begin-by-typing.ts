import type { KeyboardEvent } from 'react';

/** Lets a letter press a button that adds a text and focuses it. The browser then types the letter in the new text. */
export const beginByTyping =
  (begin: () => void) =>
  ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) => {
    if (key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey) begin();
  };
