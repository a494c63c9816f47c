/*
 * Frames `PromptCollectionScreen` in a large dialog with a title and a close button. The screen
 * leaves out its own header, and fills the dialog instead of measuring itself by the window.
 * Closing unmounts the content, so tab, selection and searches start afresh the next time.
 */
import Close from '@mui/icons-material/Close';
import { Box, Dialog, DialogContent, DialogTitle, IconButton } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { PromptCollectionScreen } from './PromptCollectionScreen';

/** The collection of prompts in a dialog. */
export function PromptCollectionDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  const text = useTexts('prompts.list');
  return (
    <Dialog
      open={open}
      onClose={onClose}
      maxWidth="xl"
      fullWidth
      slotProps={{ paper: { sx: { height: '92vh', m: { xs: 1, sm: 4 } } } }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', pr: 2 }}>
        <DialogTitle sx={{ flexGrow: 1 }}>{text('title_title')}</DialogTitle>
        <IconButton aria-label={text('closeAria_action_command')} onClick={onClose}>
          <Close />
        </IconButton>
      </Box>
      <DialogContent sx={{ pt: 0 }}>
        <PromptCollectionScreen hasHeader={false} height="100%" />
      </DialogContent>
    </Dialog>
  );
}
