import { type RefObject, useEffect } from 'react';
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

/** Whoever opens something goes on at the end of its name. If it comes late, it leaves the focus to somebody who types. */
export function useNameFirst(name: RefObject<HTMLInputElement | null>) {
  useEffect(() => {
    const { current: field } = name;
    if (!field || (hasTyped && isWriting())) return;
    field.focus({ preventScroll: true });
    field.setSelectionRange(field.value.length, field.value.length);
  }, [name]);
}
