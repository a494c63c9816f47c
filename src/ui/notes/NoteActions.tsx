/*
 * Offers the deletion of a note behind a menu button and asks before anything happens. Choosing
 * the menu entry only sets `isAsking`; the dialog then runs the deletion, which leaves the note,
 * takes it out of the list of its novel and reports the outcome as a notification.
 */
import MoreVert from '@mui/icons-material/MoreVert';
import { IconButton, Menu, MenuItem } from '@mui/material';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import type { Note } from '#shared/records/notes';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { useMenu } from '../kit/lists/menu';
import { DeletionDialog } from '../kit/notices/DeletionDialog';
import { useDeletion, without } from '../kit/records/pending-changes';
import { useNoteName } from './note-names';

export function NoteActions({ note, onLeave }: { note: Note; onLeave: () => void }) {
  const translate = useTexts();
  const nameOf = useNoteName();
  const deleteNote = useNoteDeletion(note, onLeave);
  const menu = useMenu();
  // The question has its own state beside that of the menu, so it can stay open after the menu has
  // closed.
  const [isAsking, setAsking] = useState(false);
  const action = translate('notes.detail.deleteAction');
  return (
    <>
      <IconButton aria-label={translate('notes.detail.actions')} {...menu.button}>
        <MoreVert />
      </IconButton>
      <Menu {...menu.props}>
        <MenuItem onClick={menu.choose(() => setAsking(true))}>{action}</MenuItem>
      </Menu>
      {isAsking && (
        <DeletionDialog
          question={translate('notes.detail.deleteConfirmation', { name: nameOf(note) })}
          action={action}
          onDelete={deleteNote}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  );
}

/**
 * The returned function catches a failed request, so the dialog gets no rejection from it. The
 * note has been left by then and nothing here opens it again, so the warning has to carry the
 * reason.
 */
function useNoteDeletion({ id, novelId }: Note, closeNote: () => void) {
  const deleteNote = useDeletion<Note[]>('notes', novelId);
  const notify = useNotify();
  const translate = useTexts();
  return async () => {
    // The note closes before it disappears from the list, so that the focus moves to the next one there.
    closeNote();
    try {
      await deleteNote(without(id), () => bridge.notes.delete(id));
      notify('notes.detail.deleteSuccess', { type: 'info', autoHideDuration: 2000 });
    } catch (error) {
      notify(`${translate('notes.detail.deleteError')}: ${messageOf(error)}`, { type: 'warning' });
    }
  };
}
