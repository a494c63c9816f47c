import Check from '@mui/icons-material/Check';
import ErrorOutline from '@mui/icons-material/ErrorOutline';
import Sync from '@mui/icons-material/Sync';
import { Box } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { useSavingStatus } from '../../kit/saving/SavingStatusProvider';

const looks = {
  saved: { icon: Check, text: 'raFormLayout.autosave.last_saved_at', color: 'text.secondary' },
  dirty: { icon: Sync, text: 'raFormLayout.autosave.saving', color: 'text.secondary' },
  saving: { icon: Sync, text: 'raFormLayout.autosave.saving', color: 'text.secondary' },
  error: { icon: ErrorOutline, text: 'raFormLayout.autosave.error', color: 'error.main' },
};

/** Shows whether everything on the page is saved. */
export function SavingIndicator() {
  const translate = useTexts();
  const { globalStatus, lastFailure } = useSavingStatus();
  const { icon: Icon, text, color } = looks[globalStatus];
  // Only a failure is spoken. Everything else changes with each pause in typing, and each second while a model writes.
  const ariaLive = globalStatus === 'error' ? 'polite' : 'off';
  return (
    <Box role="status" aria-live={ariaLive} data-saving-status={globalStatus} sx={{ display: 'flex', color }}>
      <Icon fontSize="small" titleAccess={translate(text, { error: lastFailure })} />
    </Box>
  );
}
