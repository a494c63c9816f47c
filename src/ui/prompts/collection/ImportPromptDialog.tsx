/*
 * Takes an encoded prompt, typed or read from the clipboard, and has the bridge turn it into a
 * stored prompt. The text belongs to the caller, while the failure message and the running job are
 * kept here. Both jobs show their errors above the field and then give it the focus back. A
 * successful import refreshes the prompt queries, empties the text, reports the new id and closes
 * the dialog, in this order.
 */
import { Alert, Button, Dialog, DialogActions, DialogContent, DialogTitle, TextField } from '@mui/material';
import { useQueryClient } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';

interface ImportPromptDialogProps {
  /** The pasted text. The caller keeps it, so that it is still there when the dialog opens again. */
  encoded: string;
  setEncoded: (encoded: string) => void;
  onImported: (promptId: string) => void;
  onClose: () => void;
}

/** Imports a prompt that was exported as a text. */
export function ImportPromptDialog(props: ImportPromptDialogProps) {
  const { encoded, setEncoded, onImported, onClose } = props;
  const translate = useTexts();
  const text = useTexts('prompts.masterView.import');
  const notify = useNotify();
  const client = useQueryClient();
  const [failure, setFailure] = useState('');
  // Pasting disables only the paste button. Importing disables all three buttons and also keeps
  // the dialog from closing.
  const [busy, setBusy] = useState<'pasting' | 'importing' | null>(null);
  const isImporting = busy === 'importing';
  const field = useRef<HTMLTextAreaElement>(null);
  /** Returns the focus to the text field. The pressed button was disabled meanwhile, and has lost it. */
  const returnFocus = () => {
    setBusy(null);
    field.current?.focus();
  };

  const paste = async () => {
    setBusy('pasting');
    try {
      const copied = await navigator.clipboard.readText();
      // An empty clipboard leaves the text in the field as it is and only shows a message.
      if (copied) setEncoded(copied);
      setFailure(copied ? '' : text('errors.clipboardEmpty'));
    } catch (error) {
      // An error may come without a message, and the translated text then takes its place.
      const reason = messageOf(error) || text('errors.unableToReadClipboard');
      setFailure(`${text('errors.failedToReadClipboard')}: ${reason}`);
      notify(text('errors.couldNotAccessClipboard'), { type: 'warning' });
    }
    returnFocus();
  };
  const importPrompt = async () => {
    // Blank text ends here, before a button is disabled or a request is sent.
    if (!encoded.trim()) return setFailure(text('errors.pasteRequired'));
    setFailure('');
    setBusy('importing');
    try {
      const { data: prompt } = await bridge.prompts.importFromEncoded({ encoded: encoded.trim() });
      notify(text('success.imported', { name: prompt.name }), { type: 'success' });
      // TanStack Query matches keys by their beginning, so this marks every query whose key starts
      // with 'prompts' as outdated. It is not awaited, and the dialog closes without waiting for
      // new data.
      client.invalidateQueries({ queryKey: ['prompts'] });
      // Only a success empties the text. After a failure it stays in the field, so that it can be
      // corrected and sent again.
      setEncoded('');
      onImported(prompt.id);
      onClose();
    } catch (error) {
      const reason = messageOf(error) || text('errors.failedToImport');
      setFailure(reason);
      notify(reason, { type: 'error' });
      returnFocus();
    }
  };
  // Escape and a click beside the dialog both arrive at the dialog's `onClose`, which does nothing
  // while an import runs.
  return (
    <Dialog open onClose={() => isImporting || onClose()} fullWidth>
      <DialogTitle>{text('title')}</DialogTitle>
      <DialogContent>
        {failure && (
          <Alert severity="error" sx={{ mb: 2 }}>
            {failure}
          </Alert>
        )}
        <TextField
          multiline
          autoFocus
          inputRef={field}
          minRows={4}
          maxRows={12}
          label={text('encodedStringLabel')}
          placeholder={text('encodedStringPlaceholder')}
          value={encoded}
          onChange={(event) => {
            setEncoded(event.target.value);
            setFailure('');
          }}
          slotProps={{ input: { sx: { fontFamily: 'monospace', wordBreak: 'break-all' } } }}
        />
      </DialogContent>
      <DialogActions>
        <Button onClick={paste} disabled={busy !== null} sx={{ mr: 'auto' }}>
          {busy === 'pasting' ? text('pastingButton') : text('pasteFromClipboardButton_action_command')}
        </Button>
        <Button onClick={onClose} disabled={isImporting}>
          {translate('ra.action.close')}
        </Button>
        <Button variant="contained" onClick={importPrompt} disabled={isImporting}>
          {isImporting ? text('importingButton') : text('importButton_action_command')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
