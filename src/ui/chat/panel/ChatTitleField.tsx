import { TextField } from '@mui/material';
import { type KeyboardEvent, useRef, useState } from 'react';
import { useTranslate } from 'react-admin';

interface ChatTitleFieldProps {
  title: string;
  /** With a name that is new and says something. */
  onRename: (title: string) => void;
  /** By a key, or because the writer is somewhere else already. */
  onClose: (isByKey: boolean) => void;
}

/** Who has ended it by a key is at the button again that has begun it. */
export function useRenaming() {
  const [isRenaming, setRenaming] = useState(false);
  const [isEndedByKey, setEndedByKey] = useState(false);
  return {
    isRenaming,
    close: (isByKey: boolean) => {
      setRenaming(false);
      setEndedByKey(isByKey);
    },
    button: {
      autoFocus: isEndedByKey,
      onFocus: () => setEndedByKey(false),
      onClick: () => setRenaming(true),
    },
  };
}

/** In the place of a chat's title while the writer changes it. Leaving it keeps the name, Escape does not. */
export function ChatTitleField({ title, onRename, onClose }: ChatTitleFieldProps) {
  const translate = useTranslate();
  const [text, setText] = useState(title);
  // The field loses the focus once more when it goes away.
  const isOver = useRef(false);
  const end = (isKept: boolean, isByKey = false) => {
    if (isOver.current) return;
    isOver.current = true;
    const name = text.trim();
    if (isKept && name && name !== title) onRename(name);
    onClose(isByKey);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    end(event.key === 'Enter', true);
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
      onBlur={() => end(true)}
      onKeyDown={onKeyDown}
      slotProps={{ htmlInput: { 'aria-label': translate('chat.sidebar.renameAria') } }}
    />
  );
}
