/*
 * Offers a button that opens a dialog, where the writer names a revision and stores it. The dialog
 * is mounted only while it is open, so the name starts empty each time. After a successful save
 * the cached history is refreshed, the dialog closes and the caller gets the new revision. After a
 * failed save the dialog stays open with the name kept.
 */
import { Button, type ButtonProps, TextField } from '@mui/material';
import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import type { NovelRevision } from '#shared/records/revisions';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { ActionDialog } from '../kit/notices/ActionDialog';

interface SaveRevisionButtonProps extends Pick<ButtonProps, 'variant' | 'startIcon'> {
  novelId: string;
  /** Prefix of the translation keys: `save` for `saveLabel` and so on, or `snapshot` for `snapshotLabel`. */
  texts: 'revisions.actions.save' | 'diffMock.actions.snapshot';
  label: string;
  onSaved?: (revision: NovelRevision) => void;
}

/** Saves the whole novel as a revision, under a name that the writer enters. */
export function SaveRevisionButton({ novelId, texts, label, onSaved, ...button }: SaveRevisionButtonProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button {...button} onClick={() => setOpen(true)}>
        {label}
      </Button>
      {isOpen && (
        <NameDialog novelId={novelId} texts={texts} onSaved={onSaved} onClose={() => setOpen(false)} />
      )}
    </>
  );
}

type NameDialogProps = Pick<SaveRevisionButtonProps, 'novelId' | 'texts' | 'onSaved'> & {
  onClose: () => void;
};

function NameDialog({ novelId, texts, onSaved, onClose }: NameDialogProps) {
  const translate = useTexts();
  // The prefix and the name join without a dot: `revisions.actions.save` and `Success` give
  // `novels.revisions.actions.saveSuccess`.
  const text = (name: string) => translate(`novels.${texts}${name}`);
  const notify = useNotify();
  const client = useQueryClient();
  const [name, setName] = useState('');
  const [isSaving, setSaving] = useState(false);
  // '  Part two ' is stored as 'Part two'. Spaces alone leave an empty label, which disables the
  // action.
  const label = name.trim();

  const save = async () => {
    setSaving(true);
    try {
      const { data } = await bridge.novelRevisions.create({ novelId, label, source: 'manual' });
      // Waits for the history lists on the page to load again before success is told. Cached
      // statistics have `stats` as the second part of their key and are not touched.
      await client.invalidateQueries({ queryKey: ['novelRevisions', 'getHistory'] });
      notify(text('Success'), { type: 'info' });
      onClose();
      onSaved?.(data);
    } catch (error) {
      console.error('Failed to save revision', error);
      notify(text('Error'), { type: 'error' });
      // Needed only after a failure, as success unmounts the dialog together with this state.
      setSaving(false);
    }
  };
  return (
    <ActionDialog
      title={text('DialogTitle')}
      action={text('Confirm')}
      cancel={text('Cancel')}
      disabled={!label}
      isBusy={isSaving}
      onAction={save}
      onClose={onClose}
    >
      <TextField
        autoFocus
        label={text('Label')}
        placeholder={text('Placeholder')}
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
    </ActionDialog>
  );
}
