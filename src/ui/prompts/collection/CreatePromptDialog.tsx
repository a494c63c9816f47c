import {
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogContentText,
  DialogTitle,
  TextField,
} from '@mui/material';
import { useQueryClient } from '@tanstack/react-query';
import { type FormEvent, useId, useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import type { PromptType } from '#shared/records/prompts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';

interface CreatePromptDialogProps {
  type: PromptType;
  title: string;
  onCreated: (promptId: string) => void;
  onClose: () => void;
}

/** Creates a prompt with a name. Everything else is entered in its editor. */
export function CreatePromptDialog({ type, title, onCreated, onClose }: CreatePromptDialogProps) {
  const translate = useTranslate();
  const notify = useNotify();
  const client = useQueryClient();
  const titleId = useId();
  const [name, setName] = useState('');
  const [wasTried, setTried] = useState(false);
  const [isCreating, setCreating] = useState(false);
  const isMissing = wasTried && !name.trim();
  const create = async (event: FormEvent) => {
    event.preventDefault();
    setTried(true);
    if (!name.trim() || isCreating) return;
    setCreating(true);
    try {
      const { data } = await bridge.prompts.create({ type, name: name.trim() });
      notify('ra.notification.created', { type: 'success' });
      client.invalidateQueries({ queryKey: ['prompts'] });
      onCreated(data.id);
      onClose();
    } catch (error) {
      notify(messageOf(error), { type: 'warning' });
      setCreating(false);
    }
  };
  return (
    <Dialog open onClose={onClose} maxWidth="sm" fullWidth aria-labelledby={titleId}>
      <form onSubmit={create} noValidate>
        <DialogTitle id={titleId}>{title}</DialogTitle>
        <DialogContent>
          {type === 'component' && (
            <DialogContentText sx={{ mb: 2 }}>
              {translate('prompts.masterView.newComponentDescription')}
            </DialogContentText>
          )}
          <TextField
            autoFocus
            fullWidth
            required
            label={translate('prompts.inputEditor.name')}
            value={name}
            onChange={(event) => setName(event.target.value)}
            error={isMissing}
            helperText={isMissing && translate('ra.validation.required')}
            sx={{ mt: 1 }}
          />
        </DialogContent>
        <DialogActions>
          <Button onClick={onClose}>{translate('ra.action.cancel')}</Button>
          <Button type="submit" variant="contained" disabled={isCreating}>
            {translate('ra.action.create')}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}
