import { type ChangeEvent, useState } from 'react';

/**
 * For a text field whose value has a default: while the writer is in it, it shows what is typed; once it is left, the
 * text is trimmed and an empty field shows its default again.
 */
export function useTypedText(value: string, onChange: (text: string) => void) {
  const [typed, setTyped] = useState<string | null>(null);
  return {
    value: typed ?? value,
    onChange({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) {
      setTyped(target.value);
      onChange(target.value);
    },
    onBlur() {
      if (typed !== null && typed !== typed.trim()) onChange(typed.trim());
      setTyped(null);
    },
  };
}
