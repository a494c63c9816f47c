import { TextField } from '@mui/material';
import { useEffect, useState } from 'react';
import type { PathQuestion } from '#shared/records/windows';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { ActionDialog } from '../kit/notices/ActionDialog';

/**
 * Asks for the path of a new file when the system has no dialog for that. The program asks again if another file has the
 * path that the writer has entered.
 */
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
  const text = useTexts('system.saveDialog');
  const [path, setPath] = useState(question.path);
  const isTaken = question.isTaken && path === question.path;
  return (
    <ActionDialog
      title={text('title')}
      action={text(isTaken ? 'replace' : 'save')}
      color={isTaken ? 'error' : 'primary'}
      disabled={!path.trim()}
      onAction={() => onAnswer(path)}
      onClose={() => onAnswer(null)}
    >
      <TextField
        autoFocus
        label={text('path')}
        value={path}
        onChange={(event) => setPath(event.target.value)}
        onFocus={({ target }) => selectName(target)}
        error={isTaken}
        helperText={isTaken ? text('taken') : text('help')}
      />
    </ActionDialog>
  );
}

/** Selects the file name without its folder and ending, so that typing replaces it. */
function selectName(field: HTMLInputElement | HTMLTextAreaElement) {
  const { value } = field;
  const start = Math.max(value.lastIndexOf('/'), value.lastIndexOf('\\')) + 1;
  const ending = value.lastIndexOf('.');
  field.setSelectionRange(start, ending > start ? ending : value.length);
}
