import { Button, Dialog, DialogActions, DialogContent, DialogContentText, DialogTitle } from '@mui/material';
import { useCallback, useState } from 'react';
import { useTranslate } from 'react-admin';

interface Question {
  title?: string;
  text: string;
  /** What the buttons say; the second one is "Cancel" if nothing else is said. */
  yes: string;
  no?: string;
  /** Something will be gone afterwards. */
  isGrave?: boolean;
}

interface Asked extends Question {
  answer: (isYes: boolean) => void;
}

/** Asks the writer and waits for the answer: `if (await ask({ text, yes }))`. The dialog has to be drawn somewhere. */
export function useQuestion() {
  const [asked, setAsked] = useState<Asked | null>(null);
  const ask = useCallback(
    (question: Question) =>
      new Promise<boolean>((resolve) => {
        const answer = (isYes: boolean) => {
          setAsked(null);
          resolve(isYes);
        };
        setAsked({ ...question, answer });
      }),
    [],
  );
  return { ask, dialog: asked && <QuestionDialog {...asked} /> };
}

function QuestionDialog({ title, text, yes, no, isGrave, answer }: Asked) {
  const translate = useTranslate();
  return (
    <Dialog open onClose={() => answer(false)} maxWidth="xs" aria-label={title ?? yes}>
      {title && <DialogTitle>{title}</DialogTitle>}
      <DialogContent>
        <DialogContentText color="text.primary">{text}</DialogContentText>
      </DialogContent>
      <DialogActions>
        <Button autoFocus={isGrave} onClick={() => answer(false)}>
          {no ?? translate('ra.action.cancel')}
        </Button>
        <Button
          autoFocus={!isGrave}
          variant="contained"
          color={isGrave ? 'error' : 'primary'}
          onClick={() => answer(true)}
        >
          {yes}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
