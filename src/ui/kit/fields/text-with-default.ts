import { type ChangeEvent, useState } from 'react';

/**
 * Props for a text field whose value has a default. With the focus, it shows the typed text as it is. On blur, the text
 * is trimmed, and an empty field shows the default again.
 */
export function useTextWithDefault(value: string, onChange: (text: string) => void) {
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
