import { Button, Dialog, DialogActions, DialogContent, DialogContentText, DialogTitle } from '@mui/material';
import { useCallback, useState } from 'react';
import { useTexts } from '../i18n/use-texts';

interface ConfirmationQuestion {
  title?: string;
  text: string;
  /** The labels of the buttons. `no` is "Cancel" by default. */
  yes: string;
  no?: string;
  /** Whether something will be deleted. The safe button has the focus then. */
  isDestructive?: boolean;
}

interface OpenQuestion extends ConfirmationQuestion {
  answer: (isYes: boolean) => void;
}

/** Asks the writer for a confirmation: `if (await ask({ text, yes }))`. The component must render `dialog`. */
export function useConfirmation() {
  const [openQuestion, setOpenQuestion] = useState<OpenQuestion | null>(null);
  const ask = useCallback(
    (question: ConfirmationQuestion) =>
      new Promise<boolean>((resolve) => {
        const answer = (isYes: boolean) => {
          setOpenQuestion(null);
          resolve(isYes);
        };
        setOpenQuestion({ ...question, answer });
      }),
    [],
  );
  return { ask, dialog: openQuestion && <ConfirmationDialog {...openQuestion} /> };
}

function ConfirmationDialog({ title, text, yes, no, isDestructive, answer }: OpenQuestion) {
  const translate = useTexts();
  return (
    <Dialog open onClose={() => answer(false)} maxWidth="xs" aria-label={title ?? yes}>
      {title && <DialogTitle>{title}</DialogTitle>}
      <DialogContent>
        <DialogContentText color="text.primary">{text}</DialogContentText>
      </DialogContent>
      <DialogActions>
        <Button autoFocus={isDestructive} onClick={() => answer(false)}>
          {no ?? translate('ra.action.cancel')}
        </Button>
        <Button
          autoFocus={!isDestructive}
          variant="contained"
          color={isDestructive ? 'error' : 'primary'}
          onClick={() => answer(true)}
        >
          {yes}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
