/*
 * Shows a section with a button that asks for confirmation before the novel is deleted. The dialog
 * exists only while the question is open, and it hands the work to a hook that waits for running
 * saves, deletes the novel, clears the form and the saving register, and then goes to the list of
 * novels. The hook reads the surrounding form from context, so the section has to be rendered
 * inside the form of the novel.
 */
import { Box, Button, DialogContentText, Typography } from '@mui/material';
import { alpha } from '@mui/material/styles';
import { useState } from 'react';
import { useNotify, useRecordContext } from 'react-admin';
import { useFormContext } from 'react-hook-form';
import { useNavigate } from 'react-router';
import type { Novel } from '#shared/records/novels';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { ActionDialog } from '../../kit/notices/ActionDialog';
import { useSavingRegister } from '../../kit/saving/SavingStatusProvider';

/** The section for deleting a novel, inside of its form. */
export function DeleteNovelSection() {
  const text = useTexts('novels.settings.deleteSection');
  const novel = useRecordContext<Novel>();
  const [isAsking, setAsking] = useState(false);
  if (!novel) return null;
  // A title of spaces only counts as empty, so the texts name the novel with the placeholder
  // instead.
  const title = novel.title.trim() || text('untitledNovel');
  return (
    <Box
      component="section"
      sx={(theme) => ({
        mt: 4,
        p: 2.5,
        borderRadius: 2,
        border: `1px solid ${alpha(theme.palette.error.main, 0.4)}`,
        backgroundColor: alpha(theme.palette.error.main, 0.06),
      })}
    >
      <Typography variant="subtitle1" component="h2" color="error" sx={{ fontWeight: 600 }}>
        {text('title_action_behavior')}
      </Typography>
      <Typography variant="body2" sx={{ mt: 0.5, mb: 2 }}>
        {text('body', { title })}
      </Typography>
      <Button variant="contained" color="error" onClick={() => setAsking(true)}>
        {text('cta_action_command')}
      </Button>
      {isAsking && <DeleteDialog novelId={novel.id} title={title} onClose={() => setAsking(false)} />}
    </Box>
  );
}

/**
 * The dialog is mounted anew for each question, so its busy state starts as false every time.
 */
function DeleteDialog(props: { novelId: string; title: string; onClose: () => void }) {
  const { novelId, title, onClose } = props;
  const text = useTexts('novels.settings.deleteSection');
  const { isDeleting, deleteNovel } = useNovelDeletion(novelId);
  return (
    <ActionDialog
      title={text('dialogTitle_action_command')}
      action={text('cta_action_command')}
      color="error"
      onAction={deleteNovel}
      cancel={text('cancel_action_command')}
      onClose={onClose}
      isBusy={isDeleting}
    >
      <DialogContentText>{text('dialogBody', { title })}</DialogContentText>
    </ActionDialog>
  );
}

/**
 * The order matters: the form and the register are cleared only after the deletion has succeeded.
 * If it fails, the writer's unsaved changes are still in the form.
 */
function useNovelDeletion(novelId: string) {
  const text = useTexts('novels.settings.deleteSection');
  const notify = useNotify();
  const navigate = useNavigate();
  const { ensureSaved, resetStatuses } = useSavingRegister();
  const { reset } = useFormContext();
  const [isDeleting, setDeleting] = useState(false);
  const deleteNovel = async () => {
    setDeleting(true);
    try {
      // Saves under way finish first, because they would fail after the deletion. Their own failures no longer matter.
      await ensureSaved().catch(() => undefined);
      await bridge.novels.delete(novelId);
      // Unsaved changes of a deleted novel must not keep the page open.
      reset();
      // The register keeps its statuses apart from the form, so resetting the form alone is not
      // enough before the page is left.
      resetStatuses();
      notify(text('success'), { type: 'info', autoHideDuration: 2000 });
      // Replaces the history entry, so that the Back button does not return to the settings of the
      // deleted novel.
      navigate('/novels', { replace: true });
    } catch (error) {
      notify(`${text('error')}: ${messageOf(error)}`, { type: 'warning' });
      // Only a failure ends the busy state, so the writer can try again. After a success the page
      // is left, and the dialog stays busy until then.
      setDeleting(false);
    }
  };
  return { isDeleting, deleteNovel };
}
