import { type RefObject, useEffect } from 'react';
import { isTyping } from './input';
import { isWriting } from './writing-place';

/** Puts the caret at the end of the name when a record opens, unless the writer is already typing elsewhere. */
export function useFocusedName(name: RefObject<HTMLInputElement | null>) {
  useEffect(() => {
    const { current: field } = name;
    if (!field || (isTyping() && isWriting())) return;
    field.focus({ preventScroll: true });
    field.setSelectionRange(field.value.length, field.value.length);
  }, [name]);
}
