import {
  Button,
  type ButtonProps,
  CircularProgress,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
} from '@mui/material';
import type { FormEvent, ReactNode } from 'react';
import { useTexts } from '../../i18n/use-texts';

interface ActionDialogProps extends Pick<ButtonProps, 'color' | 'disabled'> {
  title: string;
  children: ReactNode;
  /** The label of the button for the action. */
  action: string;
  onAction: () => void;
  onClose: () => void;
  /** The label of the other button, which is "Cancel" by default. */
  cancel?: string;
  /** Keeps the dialog open while the action is under way. */
  isBusy?: boolean;
}

/** A dialog for one action. Enter in one of its fields carries the action out. */
export function ActionDialog(props: ActionDialogProps) {
  const { title, children, action, onAction, onClose, cancel, isBusy = false, disabled, color } = props;
  const translate = useTexts();
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    // React would also send the event to a form around the component that has opened the dialog.
    event.stopPropagation();
    onAction();
  };
  return (
    <Dialog
      open
      onClose={isBusy ? undefined : onClose}
      fullWidth
      slotProps={{ paper: { component: 'form', onSubmit } }}
    >
      <DialogTitle>{title}</DialogTitle>
      <DialogContent>{children}</DialogContent>
      <DialogActions>
        <Button onClick={onClose} disabled={isBusy}>
          {cancel ?? translate('ra.action.cancel')}
        </Button>
        <Button
          type="submit"
          // The dialog itself tells what is missing.
          formNoValidate
          variant="contained"
          color={color}
          disabled={disabled || isBusy}
          startIcon={isBusy && <CircularProgress size={16} color="inherit" />}
        >
          {action}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
