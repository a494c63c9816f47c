import { TextField } from '@mui/material';
import { type KeyboardEvent, useEffect, useRef } from 'react';

interface MessageFieldProps {
  value: string;
  onChange: (text: string) => void;
  label: string;
  /** The label, unless it says more. */
  placeholder?: string;
  /** Nothing can be written now; the field keeps the focus. */
  isDisabled: boolean;
  autoFocus?: boolean;
  /** Enter alone ends the message; it is not written into it. */
  onEnter?: () => void;
  /** Hears of the other ways to press Enter. */
  onEnterWith?: (event: KeyboardEvent) => void;
}

export function MessageField(props: MessageFieldProps) {
  const { value, onChange, label, placeholder = label, isDisabled, autoFocus, onEnter, onEnterWith } = props;
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    // The writer goes on at the end of what is there.
    if (autoFocus) field.current?.setSelectionRange(-1, -1);
  }, [autoFocus]);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    if (event.shiftKey || event.ctrlKey || event.metaKey || event.altKey) return onEnterWith?.(event);
    event.preventDefault();
    onEnter?.();
  };
  return (
    <TextField
      multiline
      minRows={2}
      maxRows={6}
      size="small"
      margin="none"
      fullWidth
      value={value}
      onChange={({ target }) => onChange(target.value)}
      onKeyDown={onKeyDown}
      placeholder={placeholder}
      autoFocus={autoFocus}
      inputRef={field}
      slotProps={{ htmlInput: { 'aria-label': label, readOnly: isDisabled, 'aria-disabled': isDisabled } }}
      sx={{ opacity: isDisabled ? 0.6 : 1 }}
    />
  );
}
