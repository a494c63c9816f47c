import { isWriting } from './early-keys';

/** The last thing that the writer did was to type a letter, not to ask for something. */
let hasTyped = false;

window.addEventListener(
  'keydown',
  ({ key, ctrlKey, metaKey }) => {
    hasTyped = (key.length === 1 || key === 'Backspace') && !ctrlKey && !metaKey;
  },
  true,
);
window.addEventListener(
  'pointerdown',
  () => {
    hasTyped = false;
  },
  true,
);

/** Whatever comes late leaves the focus to somebody who types. */
export const isTyping = () => hasTyped && isWriting();
