import Close from '@mui/icons-material/Close';
import { Dialog, DialogContent, DialogTitle, IconButton } from '@mui/material';
import { useRefresh, useTranslate } from 'react-admin';
import { LanguagesManager } from './LanguagesManager';

/** Every choice of a language on the page knows afterwards what was changed here. */
export function LanguagesDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  const translate = useTranslate();
  const refresh = useRefresh();
  const close = () => {
    onClose();
    refresh();
  };
  return (
    <Dialog open={open} onClose={close} maxWidth="md" fullWidth aria-labelledby="languages-title">
      <DialogTitle id="languages-title" sx={{ display: 'flex', justifyContent: 'space-between' }}>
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
