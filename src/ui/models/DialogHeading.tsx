/*
 * Lays out a dialog's title with a close button at its right, which is disabled while `isClosing`
 * is true.
 */
import Close from '@mui/icons-material/Close';
import { Box, DialogTitle, IconButton } from '@mui/material';
import { useTexts } from '../i18n/use-texts';

interface DialogHeadingProps {
  title: string;
  /**
   * Leaves only the button without effect; other ways of closing a dialog, such as Escape, do not
   * pass through here.
   */
  isClosing?: boolean;
  onClose: () => void;
}

/** The title of a dialog, and a button that closes it. */
export const DialogHeading = ({ title, isClosing, onClose }: DialogHeadingProps) => (
  <Box sx={{ display: 'flex', alignItems: 'center', pr: 2, borderBottom: 1, borderColor: 'divider' }}>
    <DialogTitle sx={{ flex: 1, overflowWrap: 'anywhere' }}>{title}</DialogTitle>
    <IconButton
      aria-label={useTexts()('ai.providers.dialog.closeAria_action_command')}
      disabled={isClosing}
      onClick={onClose}
    >
      <Close />
    </IconButton>
  </Box>
);
