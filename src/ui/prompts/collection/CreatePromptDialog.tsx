/*
 * Asks for a name and creates a prompt of the given type with it. Confirming builds the complete
 * record here, id included, and hands it to `useCreation` together with the bridge request and the
 * callbacks for its outcomes. The caller learns only the id, through `onCreated`, and the dialog
 * is closed right after that.
 */
import { DialogContentText, TextField } from '@mui/material';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import type { Prompt, PromptType } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { ActionDialog } from '../../kit/notices/ActionDialog';
import { newRow, useCreation, withNew } from '../../kit/records/pending-changes';

interface CreatePromptDialogProps {
  type: PromptType;
  title: string;
  onCreated: (promptId: string) => void;
  onClose: () => void;
}

/** Creates a prompt with a name. Everything else is entered in its editor. */
export function CreatePromptDialog({ type, title, onCreated, onClose }: CreatePromptDialogProps) {
  const translate = useTexts();
  const notify = useNotify();
  const createPrompt = useCreation<Prompt[]>('prompts');
  const [name, setName] = useState('');
  const [wasTried, setTried] = useState(false);
  // Derived from the current name, so the error appears after a first attempt with a blank name
  // and goes as soon as a letter is typed.
  const isMissing = wasTried && !name.trim();
  const create = () => {
    setTried(true);
    if (!name.trim()) return;
    // The same record is shown, sent and reported, so its id has to be fixed before `createPrompt`
    // is called. The name is trimmed: "  Draft " is stored as "Draft".
    const prompt = { ...newRow(), type, name: name.trim(), nsfw: false };
    createPrompt({
      show: withNew<Prompt>(prompt),
      request: () => bridge.prompts.create(prompt),
      draw: () => {
        onCreated(prompt.id);
        onClose();
      },
      onStored: () =>
        notify('prompts.masterView.created', { type: 'success', messageArgs: { name: prompt.name } }),
      onFailure: (message) => notify(message, { type: 'warning' }),
    });
  };
  return (
    <ActionDialog title={title} action={translate('ra.action.create')} onAction={create} onClose={onClose}>
      {type === 'component' && (
        <DialogContentText sx={{ mb: 2 }}>
          {translate('prompts.masterView.newComponentDescription')}
        </DialogContentText>
      )}
      <TextField
        autoFocus
        required
        label={translate('prompts.inputEditor.name')}
        value={name}
        onChange={(event) => setName(event.target.value)}
        error={isMissing}
        helperText={isMissing && translate('ra.validation.required')}
      />
    </ActionDialog>
  );
}
