/*
 * Asks for confirmation in a dialog that is open for as long as it is mounted, so the parent has
 * to remove it in `onClose`.
 */
import { Button, Dialog, DialogActions, DialogContent, DialogContentText } from '@mui/material';
import { useTranslate } from 'react-admin';

interface DeletionDialogProps {
  question: string;
  /** What the button says that does it. */
  action: string;
  onDelete: () => void;
  /**
   * Called on cancelling and also just before `onDelete`, so it does not mean that the writer
   * declined.
   */
  onClose: () => void;
}

/** Asks once more before something goes away. */
export function DeletionDialog({ question, action, onDelete, onClose }: DeletionDialogProps) {
  const translate = useTranslate();
  return (
    <Dialog open onClose={onClose} maxWidth="xs" aria-label={action}>
      <DialogContent>
        <DialogContentText color="text.primary">{question}</DialogContentText>
      </DialogContent>
      <DialogActions>
        <Button onClick={onClose}>{translate('ra.action.cancel')}</Button>
        <Button
          autoFocus
          variant="contained"
          color="error"
          onClick={() => {
            // Closing comes first, so the dialog does not wait for a slow deletion.
            onClose();
            onDelete();
          }}
        >
          {action}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
