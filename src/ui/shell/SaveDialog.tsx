import { Button, Dialog, DialogActions, DialogContent, DialogTitle, TextField } from '@mui/material';
import { useEffect, useState } from 'react';
import { useTranslate } from 'react-admin';
import type { PathQuestion } from '#shared/records/windows';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';

/** Asks for the path of a new file when the system has no dialog for that. */
export function SaveDialog() {
  const [question, setQuestion] = useState<PathQuestion | null>(null);
  useEffect(() => bridge.saveDialog.onQuestion(setQuestion), []);
  if (!question) return null;
  const answer = (path: string | null) => {
    setQuestion(null);
    bridge.saveDialog.answer({ id: question.id, path });
  };
  return <Question key={question.id} question={question} onAnswer={answer} />;
}

interface QuestionProps {
  question: PathQuestion;
  onAnswer: (path: string | null) => void;
}

function Question({ question, onAnswer }: QuestionProps) {
  const translate = useTranslate();
  const text = useTexts('system.saveDialog');
  const [path, setPath] = useState(question.path);
  const isTaken = question.isTaken && path === question.path;
  return (
    <Dialog open onClose={() => onAnswer(null)} fullWidth>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          onAnswer(path);
        }}
      >
        <DialogTitle>{text('title')}</DialogTitle>
        <DialogContent>
          <TextField
            autoFocus
            label={text('path')}
            value={path}
            onChange={(event) => setPath(event.target.value)}
            onFocus={({ target }) => selectName(target)}
            error={isTaken}
            helperText={isTaken ? text('taken') : text('help')}
            slotProps={{ inputLabel: { shrink: true } }}
          />
        </DialogContent>
        <DialogActions>
          <Button onClick={() => onAnswer(null)}>{translate('ra.action.cancel')}</Button>
          <Button
            type="submit"
            variant="contained"
            color={isTaken ? 'error' : 'primary'}
            disabled={!path.trim()}
          >
            {text(isTaken ? 'replace' : 'save')}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}

/** Selects the file name without its folder and ending, so that typing replaces it. */
function selectName(field: HTMLInputElement | HTMLTextAreaElement) {
  const { value } = field;
  const start = Math.max(value.lastIndexOf('/'), value.lastIndexOf('\\')) + 1;
  const ending = value.lastIndexOf('.');
  field.setSelectionRange(start, ending > start ? ending : value.length);
}
