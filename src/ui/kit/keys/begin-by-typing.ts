type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey'>;

/** Whether a key types a character, which may be a space. */
export const isCharacter = ({ key, ctrlKey, metaKey, altKey }: Key) =>
  key.length === 1 && !ctrlKey && !metaKey && !altKey;

/** Lets a letter press a button that adds a text and focuses it. The browser then types the letter in the new text. */
export const beginByTyping = (begin: () => void) => (event: Key) => {
  if (isCharacter(event) && event.key !== ' ') begin();
};
