/*
 * Shows the encoded prompt in a read-only field and offers to copy it to the clipboard. The field
 * takes the focus when the dialog opens and selects its whole text on focus, so the writer can
 * also copy it with the keyboard if the button fails. Copying leaves the dialog open.
 */
import { Button, Dialog, DialogActions, DialogContent, DialogTitle, TextField } from '@mui/material';
import { useNotify } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../../kit/errors';

/** Shows a prompt as an encoded text that can be copied and imported elsewhere. */
export function PromptExportDialog({ encoded, onClose }: { encoded: string; onClose: () => void }) {
  const translate = useTexts();
  const notify = useNotify();
  // The two handlers are passed to one call, so the second handles a failed write and not an
  // exception from the first. Success passes a translation key, while failure passes a finished
  // text, since the reason is appended to it.
  const copy = () =>
    navigator.clipboard.writeText(encoded).then(
      () => notify('prompts.editor.exportCopySuccess', { type: 'info' }),
      (error) =>
        notify(`${translate('prompts.editor.exportCopyFailed')}: ${messageOf(error)}`, { type: 'error' }),
    );
  return (
    <Dialog open onClose={onClose} fullWidth>
      <DialogTitle>{translate('prompts.editor.exportDialogTitle_title')}</DialogTitle>
      <DialogContent>
        <TextField
          multiline
          autoFocus
          minRows={4}
          maxRows={12}
          label={translate('prompts.editor.exportEncodedStringLabel_title')}
          value={encoded}
          onFocus={(event) => event.target.select()}
          slotProps={{ input: { readOnly: true, sx: { fontFamily: 'monospace', wordBreak: 'break-all' } } }}
        />
      </DialogContent>
      <DialogActions>
        <Button onClick={onClose}>{translate('ra.action.close')}</Button>
        <Button variant="contained" onClick={copy}>
          {translate('prompts.editor.copyExportButton_action_command')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
