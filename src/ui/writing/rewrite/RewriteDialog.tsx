/*
 * Collects a prompt choice and an instruction for one rewrite request, then hands them to `start`.
 * The mode and scope come fixed with the request, while the choice, the instruction and the
 * submitting flag live in the dialog's own state. A start that succeeds closes the dialog, and one
 * that is refused leaves it open with the entries intact. While `start` is pending, both fields
 * are disabled.
 */
import { Box, MenuItem, TextField, Typography } from '@mui/material';
import { useState } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { ActionDialog } from '../../kit/notices/ActionDialog';
import type { RewriteRequest } from '../../kit/window-events';
import { usePrompts } from '../../prompts/use-prompts';
import { defaultRewritePrompt } from './rewrite-prompts';
import type { Rewriting } from './use-rewriting';

interface RewriteDialogProps extends Pick<Rewriting, 'start' | 'closeDialog'> {
  request: RewriteRequest;
}

/** Asks for the prompt and the instruction of a rewriting. */
export function RewriteDialog({ request, start, closeDialog }: RewriteDialogProps) {
  const text = useTexts('novels.manuscript.rewrite');
  const prompts = usePrompts('text_enhancement');
  const [chosenId, setChosenId] = useState<string | null>(null);
  const [instruction, setInstruction] = useState('');
  const [isSubmitting, setSubmitting] = useState(false);
  const { mode, scope } = request;
  // Until the writer picks a prompt, the id follows the default, so it fills in by itself once the
  // prompts have loaded. With no prompts yet, or none that suits the mode, it is empty and the
  // action stays disabled.
  const promptId = chosenId ?? defaultRewritePrompt(prompts ?? [], mode)?.id ?? '';
  // Blanks do not count as an instruction. The other modes may start without one.
  const isMissing = mode === 'custom' && !instruction.trim();
  const submit = async () => {
    setSubmitting(true);
    // `start` turns errors into a notice and `false`, so the busy flag is cleared on failure too.
    const hasStarted = await start(request, instruction, promptId);
    setSubmitting(false);
    if (hasStarted) closeDialog();
  };
  return (
    <ActionDialog
      title={text('dialog.title_title')}
      action={text('dialog.start_action_command')}
      disabled={isMissing || !promptId}
      isBusy={isSubmitting}
      onAction={submit}
      onClose={closeDialog}
    >
      <Box sx={{ display: 'grid', gap: 2 }}>
        <Typography variant="body2" color="text.secondary">
          {text('dialog.summary_title', {
            mode: text(`dialog.modes.${mode}_title`),
            scope: text(`scope.${scope}_title`),
          })}
        </Typography>
        <TextField
          select
          label={text('dialog.promptLabel')}
          helperText={text('dialog.promptHelp_title')}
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
      </Box>
    </ActionDialog>
  );
}
