/*
 * Waits for a page event and then shows the check settings in a dialog.
 */
import Close from '@mui/icons-material/Close';
import { Dialog, DialogContent, IconButton } from '@mui/material';
import { useState } from 'react';
import { useTexts } from '../../../i18n/use-texts';
import { usePageEvent } from '../../../kit/window-events';
import { CheckSettings } from '../tabs';

/** The settings of the writing checks in the window of a chat, which cannot open their page. */
export function CheckSettingsDialog() {
  const translate = useTexts();
  const [isOpen, setOpen] = useState(false);
  // The close button and the dialog itself, on Escape or a click beside it, share this function. A
  // closed Dialog does not keep its content mounted by default, so CheckSettings is mounted again
  // at the next opening.
  const close = () => setOpen(false);
  usePageEvent('tamberlyn:open-check-settings-dialog', () => setOpen(true));
  return (
    <Dialog
      open={isOpen}
      onClose={close}
      maxWidth="md"
      fullWidth
      aria-label={translate('novels.settings.spellcheck.title')}
    >
      <IconButton
        aria-label={translate('ra.action.close')}
        onClick={close}
        sx={{ alignSelf: 'flex-end', mt: 1, mr: 1 }}
      >
        <Close />
      </IconButton>
      <DialogContent sx={{ p: 0, '& > section': { border: 0, pt: 0 } }}>
        <CheckSettings />
      </DialogContent>
    </Dialog>
  );
}
