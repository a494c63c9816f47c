import { type ChangeEvent, type FocusEvent, useRef, useState } from 'react';
import type { useAutosave } from '../saving/autosave';

/**
 * Props for the field of a name that cannot be empty. The writer may clear the field to type a new name. If they leave
 * it empty, the old name returns. The default name of a new record is selected, so that typing replaces it.
 */
export function useRequiredText(saving: ReturnType<typeof useAutosave<string>>, isNew = false) {
  const [typed, setTyped] = useState<string | null>(null);
  const before = useRef(saving.value);
  const selectsOnFocus = useRef(isNew);
  return {
    value: typed ?? saving.value,
    onChange({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) {
      setTyped(target.value);
      if (target.value.trim()) saving.change(target.value);
    },
    autoFocus: isNew,
    onFocus({ target }: FocusEvent<HTMLInputElement | HTMLTextAreaElement>) {
      if (selectsOnFocus.current) target.select();
      selectsOnFocus.current = false;
      before.current = saving.value;
      saving.focusHandlers.onFocus();
    },
    onBlur() {
      if (typed !== null && !typed.trim()) saving.change(before.current);
      setTyped(null);
      saving.focusHandlers.onBlur();
    },
  };
}
