import Send from '@mui/icons-material/Send';
import Stop from '@mui/icons-material/Stop';
import { Box, Button, TextField } from '@mui/material';
import { type KeyboardEvent, useState } from 'react';
import { useTranslate } from 'react-admin';

interface ChatComposerProps {
  isStreaming: boolean;
  /** False when it could not be said. */
  onSend: (text: string) => Promise<boolean>;
  onAbort: () => void;
}

export function ChatComposer({ isStreaming, onSend, onAbort }: ChatComposerProps) {
  const translate = useTranslate();
  const [text, setText] = useState('');
  const send = async () => {
    const said = text.trim();
    if (isStreaming || !said) return;
    setText('');
    if (!(await onSend(said))) setText((typed) => typed || text);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, shiftKey, ctrlKey, metaKey, altKey, nativeEvent } = event;
    if (key !== 'Enter' || shiftKey || ctrlKey || metaKey || altKey || nativeEvent.isComposing) return;
    event.preventDefault();
    send();
  };
  const label = translate('chat.composer.placeholder');
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1 }}>
      <TextField
        multiline
        minRows={2}
        maxRows={6}
        size="small"
        margin="none"
        fullWidth
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={onKeyDown}
        placeholder={label}
        slotProps={{ htmlInput: { 'aria-label': label, readOnly: isStreaming } }}
      />
      <Box sx={{ display: 'flex', justifyContent: 'flex-end' }}>
        {isStreaming ? (
          <Button variant="outlined" startIcon={<Stop />} onClick={onAbort}>
            {translate('chat.composer.abort')}
          </Button>
        ) : (
          <Button
            variant="contained"
            startIcon={<Send />}
            aria-label={translate('chat.composer.sendAria')}
            onClick={send}
          >
            {translate('chat.composer.send')}
          </Button>
        )}
      </Box>
    </Box>
  );
}
