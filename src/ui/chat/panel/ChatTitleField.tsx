import { TextField } from '@mui/material';
import { type KeyboardEvent, useRef, useState } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { useWindowListeners } from '../../kit/window-events';

interface ChatTitleFieldProps {
  title: string;
  /** Called with the new title, if it has changed and is not empty. */
  onRename: (title: string) => void;
  onClose: () => void;
}

/** The field for a chat's title. Enter or leaving the field saves the title, Escape discards it. */
export function ChatTitleField({ title, onRename, onClose }: ChatTitleFieldProps) {
  const translate = useTexts();
  // A model may write another title while the field is open. If the writer types nothing, that one stays.
  const [titleBefore] = useState(title);
  const [text, setText] = useState(title);
  // When the field is removed, it loses the focus once more. That must not save the title again.
  const hasEnded = useRef(false);
  const end = (isKept: boolean) => {
    if (hasEnded.current) return;
    hasEnded.current = true;
    const name = text.trim();
    if (isKept && name && name !== titleBefore) onRename(name);
    onClose();
  };
  const keep = () => end(true);
  // A window that closes does not take the focus from the field.
  useWindowListeners({ beforeunload: keep });
  const onKeyDown = (event: KeyboardEvent) => {
    if ((event.key !== 'Enter' && event.key !== 'Escape') || event.nativeEvent.isComposing) return;
    event.preventDefault();
    end(event.key === 'Enter');
  };
  return (
    <TextField
      size="small"
      margin="none"
      fullWidth
      autoFocus
      label={translate('chat.sidebar.renameLabel')}
      placeholder={translate('chat.sidebar.renamePlaceholder')}
      value={text}
      onChange={({ target }) => setText(target.value)}
      onFocus={({ target }) => target.select()}
      onBlur={keep}
      onKeyDown={onKeyDown}
      slotProps={{
        htmlInput: { 'aria-label': translate('chat.sidebar.renameAria'), 'data-saved-on-blur': true },
      }}
    />
  );
}
