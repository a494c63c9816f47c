import { type ChangeEvent, useRef, useState } from 'react';
import type { useAutosave } from './autosave';

/**
 * For the field of a name that cannot be empty. The writer may clear it and type anew; when they leave it empty, the
 * name is again what it was when they came.
 */
export function useRequiredText(saving: ReturnType<typeof useAutosave<string>>) {
  const [typed, setTyped] = useState<string | null>(null);
  const before = useRef(saving.value);
  return {
    value: typed ?? saving.value,
    onChange({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) {
      setTyped(target.value);
      if (target.value.trim()) saving.change(target.value);
    },
    onFocus() {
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
