/*
 * Wraps the template editor for use in a prompt message and lists below it the problems that the
 * editor reports. The inputs of the prompt are turned into a schema, which tells the editor the
 * names it knows. Problems flow back through a callback into local state, and the list appears as
 * soon as there is one.
 */
import type { Diagnostic } from '@codemirror/lint';
import { Alert, AlertTitle, Box } from '@mui/material';
import { useMemo, useState } from 'react';
import type { PromptInput } from '#shared/records/prompts';
import { isSameValue } from '#shared/same-value';
import { useTexts } from '../../i18n/use-texts';
import { buildPromptEditorContext } from '../language/schema';
import { TemplateEditor } from './TemplateEditor';

interface MessageContentEditorProps {
  value: string;
  onChange: (text: string) => void;
  onFocus?: () => void;
  onBlur?: () => void;
  label: string;
  isSystem: boolean;
  inputs: readonly PromptInput[];
  isReadOnly: boolean;
}

/**
 * The field grows with its text from 80 to 400 pixels and scrolls beyond that.
 */
const height = { minHeight: '80px', maxHeight: '400px' };

/** The editor for the text of a message, with a list of its problems. */
export function MessageContentEditor({ inputs, isSystem, ...editor }: MessageContentEditorProps) {
  const translate = useTexts();
  // The editor may report the same problems again and again. An equal list keeps the old array in
  // the state, which spares a render.
  const [problems, setProblems] = useState<Diagnostic[]>([]);
  // The editor reconfigures itself when it gets a new schema object, so the schema is built again
  // only when the inputs or the language function change.
  const schema = useMemo(() => buildPromptEditorContext(inputs, translate), [inputs, translate]);
  return (
    <Box>
      <TemplateEditor
        {...editor}
        schema={schema}
        height={height}
        placeholder={translate(`prompts.messageEditor.${isSystem ? 'systemPlaceholder' : 'placeholder'}`)}
        onProblems={(found) => setProblems((shown) => (isSameValue(shown, found) ? shown : found))}
      />
      {problems.length > 0 && <Problems problems={problems} />}
    </Box>
  );
}

/**
 * One error is enough to give the whole box the look of an error, but each line keeps its own
 * label: one error among two warnings shows a red box with one error line and two warning lines.
 */
function Problems({ problems }: { problems: Diagnostic[] }) {
  const text = useTexts('prompts.messageEditor');
  const hasError = problems.some(({ severity }) => severity === 'error');
  return (
    <Alert severity={hasError ? 'error' : 'warning'} sx={{ mt: 1 }}>
      <AlertTitle>{text('validationIssues')}</AlertTitle>
      <Box component="ul" sx={{ m: 0, pl: 2 }}>
        {problems.map(({ from, severity, message }) => (
          <li key={`${from} ${message}`}>
            {text(`validation${severity === 'error' ? 'Error' : 'Warning'}`)}
            {`: ${message}`}
          </li>
        ))}
      </Box>
    </Alert>
  );
}
