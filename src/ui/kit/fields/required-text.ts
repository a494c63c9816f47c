import { type ChangeEvent, type FocusEvent, useRef, useState } from 'react';
import type { useAutosave } from '../saving/autosave';

/**
 * For the field of a name that cannot be empty. The writer may clear it and type anew; when they leave it empty, the
 * name is again what it was when they came. The name of something new gives way to the first one that is typed.
 */
export function useRequiredText(saving: ReturnType<typeof useAutosave<string>>, isNew = false) {
  const [typed, setTyped] = useState<string | null>(null);
  const before = useRef(saving.value);
  const givesWay = useRef(isNew);
  return {
    value: typed ?? saving.value,
    onChange({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) {
      setTyped(target.value);
      if (target.value.trim()) saving.change(target.value);
    },
    autoFocus: isNew,
    onFocus({ target }: FocusEvent<HTMLInputElement | HTMLTextAreaElement>) {
      if (givesWay.current) target.select();
      givesWay.current = false;
      before.current = saving.value;
      saving.visit.onFocus();
    },
    onBlur() {
      if (typed !== null && !typed.trim()) saving.change(before.current);
      setTyped(null);
      saving.visit.onBlur();
    },
  };
}
