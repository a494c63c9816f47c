import { type RefObject, useEffect } from 'react';
import { isTyping } from './key-queue';
import { isWriting } from './writing-place';

/**
 * Whoever opens something goes on at the end of its name. If it comes late, it leaves the focus to somebody who types.
 */
export function useFocusedName(name: RefObject<HTMLInputElement | null>) {
  useEffect(() => {
    const { current: field } = name;
    if (!field || (isTyping() && isWriting())) return;
    field.focus({ preventScroll: true });
    field.setSelectionRange(field.value.length, field.value.length);
  }, [name]);
}
