import { Button, Dialog, DialogActions, DialogContent, DialogContentText, DialogTitle } from '@mui/material';
import { flushSync } from 'react-dom';
import { useTexts } from '../../i18n/use-texts';
import { focusAfterDeletion } from '../keys/focus-after-deletion';

interface DeletionDialogProps {
  /** The name of the deleted thing, if the question does not contain it. */
  subject?: string;
  question: string;
  action: string;
  onDelete: () => void;
  onClose: () => void;
}

/** Asks before a deletion. "Cancel" has the focus, so that an Enter pressed twice deletes nothing. */
export function DeletionDialog({ subject, question, action, onDelete, onClose }: DeletionDialogProps) {
  const translate = useTexts();
  return (
    <Dialog open onClose={onClose} maxWidth="xs" aria-label={action}>
      {subject && <DialogTitle>{subject}</DialogTitle>}
      <DialogContent>
        <DialogContentText color="text.primary">{question}</DialogContentText>
      </DialogContent>
      <DialogActions>
        <Button autoFocus onClick={onClose}>
          {translate('ra.action.cancel')}
        </Button>
        <Button
          variant="contained"
          color="error"
          onClick={() => {
            // The dialog closes first and returns the focus to the button that opened it. It can move on from there.
            flushSync(onClose);
            focusAfterDeletion();
            onDelete();
          }}
        >
          {action}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
