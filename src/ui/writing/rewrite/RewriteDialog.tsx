import {
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  MenuItem,
  TextField,
  Typography,
} from '@mui/material';
import { useState } from 'react';
import { useTranslate } from 'react-admin';
import type { RewriteRequest } from '../../kit/window-events';
import { defaultRewritePrompt, modeTexts, useRewritePrompts } from './rewrite-prompts';
import type { Rewriting } from './use-rewriting';

interface RewriteDialogProps extends Pick<Rewriting, 'start' | 'closeDialog'> {
  request: RewriteRequest;
}

const modeContexts: Record<RewriteRequest['mode'], string> = {
  make_longer: 'action_behavior',
  make_shorter: 'action_behavior',
  custom: 'title',
  prompt: 'title',
};

/** Asks for the prompt and the instruction of a rewriting. */
export function RewriteDialog({ request, start, closeDialog }: RewriteDialogProps) {
  const translate = useTranslate();
  const { prompts } = useRewritePrompts();
  const [chosenId, setChosenId] = useState<string | null>(null);
  const [instruction, setInstruction] = useState('');
  const [isSubmitting, setSubmitting] = useState(false);
  const { mode, scope } = request;
  const text = (name: string, context?: string, values = {}) =>
    translate(`novels.manuscript.rewrite.${name}`, { ...values, ...(context && { context }) });
  const promptId = chosenId ?? defaultRewritePrompt(prompts ?? [])?.id ?? '';
  const isMissing = mode === 'custom' && !instruction.trim();
  const submit = async () => {
    setSubmitting(true);
    const hasStarted = await start(request, instruction, promptId);
    setSubmitting(false);
    if (hasStarted) closeDialog();
  };
  return (
    <Dialog open fullWidth maxWidth="sm" onClose={() => !isSubmitting && closeDialog()}>
      <DialogTitle>{text('dialog.title', 'title')}</DialogTitle>
      <DialogContent sx={{ display: 'grid', gap: 2 }}>
        <Typography variant="body2" color="text.secondary">
          {text('dialog.summary', 'title', {
            mode: text(`dialog.modes.${modeTexts[mode]}`, modeContexts[mode]),
            scope: text(`scope.${scope}`, 'title'),
          })}
        </Typography>
        <TextField
          select
          label={text('dialog.promptLabel')}
          helperText={text('dialog.promptHelp', 'title')}
          value={prompts ? promptId : ''}
          disabled={isSubmitting}
          onChange={({ target }) => setChosenId(target.value)}
        >
          {(prompts ?? []).map(({ id, name }) => (
            <MenuItem key={id} value={id}>
              {name}
            </MenuItem>
          ))}
        </TextField>
        <TextField
          multiline
          autoFocus
          minRows={3}
          label={text('dialog.instructionLabel')}
          value={instruction}
          disabled={isSubmitting}
          error={isMissing}
          helperText={text(isMissing ? 'dialog.instructionRequired' : 'dialog.instructionHelp')}
          onChange={({ target }) => setInstruction(target.value)}
        />
      </DialogContent>
      <DialogActions>
        <Button disabled={isSubmitting} onClick={closeDialog}>
          {translate('ra.action.cancel', { context: 'action_command' })}
        </Button>
        <Button variant="contained" disabled={isSubmitting || isMissing || !promptId} onClick={submit}>
          {text('dialog.start', 'action_command')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
