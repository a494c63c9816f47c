import { type ChangeEvent, type FocusEvent, useRef, useState } from 'react';
import type { useAutosave } from '../saving/autosave';

/**
 * Props for the field of a name that cannot be empty. The writer may clear the field to type a new name. If they leave
 * it empty, the old name returns. The default name of a new record is selected, so that typing replaces it.
 */
export function useRequiredText(saving: ReturnType<typeof useAutosave<string>>, isNew = false) {
  /** The typed text while it is empty or blank, which is not saved. */
  const [blank, setBlank] = useState<string | null>(null);
  const before = useRef(saving.value);
  const selectsOnFocus = useRef(isNew);
  return {
    value: blank ?? saving.value,
    onChange({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) {
      const isBlank = !target.value.trim();
      setBlank(isBlank ? target.value : null);
      saving.change(isBlank ? before.current : target.value);
    },
    autoFocus: isNew,
    onFocus({ target }: FocusEvent<HTMLInputElement | HTMLTextAreaElement>) {
      if (selectsOnFocus.current) target.select();
      selectsOnFocus.current = false;
      before.current = saving.value;
      saving.focusHandlers.onFocus();
    },
    onBlur() {
      setBlank(null);
      saving.focusHandlers.onBlur();
    },
  };
}
