/*
 * Shows the language list in a dialog. The parent holds the open state and changes it when
 * `onClose` is called.
 */
import Close from '@mui/icons-material/Close';
import { Dialog, DialogContent, DialogTitle, IconButton } from '@mui/material';
import { useRefresh } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { LanguagesManager } from './LanguagesManager';

/** The dialog for editing the languages. When it closes, all language fields on the page are updated. */
export function LanguagesDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  const translate = useTexts();
  const refresh = useRefresh();
  // The button, the Escape key and a click on the backdrop all end here, so none of them skips the
  // refresh. A parent that sets `open` to false by itself would skip it.
  const close = () => {
    onClose();
    refresh();
  };
  return (
    <Dialog open={open} onClose={close} maxWidth="md" fullWidth>
      <DialogTitle sx={{ display: 'flex', justifyContent: 'space-between' }}>
        {translate('system.settings.languages.title')}
        <IconButton aria-label={translate('ra.action.close')} onClick={close}>
          <Close />
        </IconButton>
      </DialogTitle>
      <DialogContent>
        <LanguagesManager />
      </DialogContent>
    </Dialog>
  );
}
