/*
 * Loads the open note and shows its name, its menu and its text. Name and text save separately,
 * but both hand the promise of their request to `saved` from `useOpenRecord`, which brings the
 * answer back to the page. The name field leads on to the text by keyboard. Failed saves of either
 * end in the same warning from `useNoteFailure`.
 */
import { Alert, Box, Divider, InputBase } from '@mui/material';
import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { useRef } from 'react';
import { useNotify } from 'react-admin';
import { notes } from '#shared/channels/lore';
import type { Note } from '#shared/records/notes';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { DeferredContent } from '../kit/frame/DeferredContent';
import { focusText } from '../kit/keys/text-caret';
import { LoadingIndicator } from '../kit/lists/LoadingIndicator';
import { useChange, withFields } from '../kit/records/pending-changes';
import { useAutosave } from '../kit/saving/autosave';
import { requestOf } from '../kit/saving/unsent-requests';
import { useOpenRecord } from '../novel/open-record';
import { NoteActions } from './NoteActions';
import { NoteBodyEditor } from './NoteBodyEditor';

interface NoteDetailProps {
  activeNoteId: string;
  onClose: () => void;
  /** Called when another author has deleted it. The writer may be typing, so the focus must not move to a list. */
  onDeleted: () => void;
}

/** The editor of one note. Another note needs a new `key`. */
export function NoteDetail({ activeNoteId, onClose, onDeleted }: NoteDetailProps) {
  const translate = useTexts();
  // This must match the `id` of the input in `NoteName`. The button for new notes builds the same
  // selector.
  const nameField = `#note-name-${activeNoteId}`;
  const { record: note, error, saved } = useOpenRecord('notes', activeNoteId, { nameField, onDeleted });
  const body = useRef<HTMLDivElement>(null);
  // The editor is looked up at the key press, since `DeferredContent` may not have drawn it yet.
  // If it is missing, the focus stays in the name.
  const enterBody = () => {
    const text = body.current?.querySelector<TiptapEditorHTMLElement>('.ProseMirror');
    if (text?.editor) focusText(text.editor);
  };
  // An error replaces the page only while there is no note. Once one is loaded, a later error
  // leaves the editor and the typed words in place.
  if (error && !note) {
    return (
      <Alert severity="error">{translate('notes.detail.loadError', { message: messageOf(error) })}</Alert>
    );
  }
  if (!note) return <LoadingIndicator />;
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, px: 2, py: 1 }}>
        <NoteName note={note} saved={saved} onEnter={enterBody} />
        <NoteActions note={note} onLeave={onClose} />
      </Box>
      <Divider />
      <Box ref={body} sx={{ p: 2 }}>
        <DeferredContent height={463}>
          <NoteBodyEditor note={note} saved={saved} />
        </DeferredContent>
      </Box>
    </>
  );
}

export interface OpenNoteProps {
  note: Note;
  /** Shows the answer of a save on the page. */
  saved: (save: Promise<Note>) => Promise<void>;
}

/**
 * Saves the name as the writer types. `useAutosave` holds the typed value, and each save changes
 * the list of notes along with the request, so the card in the sidebar follows.
 */
function NoteName({ note: { id, novelId, name }, saved, onEnter }: OpenNoteProps & { onEnter: () => void }) {
  const translate = useTexts();
  const reportFailure = useNoteFailure();
  const changeNotes = useChange<Note[]>('notes', novelId);
  // A name of nothing but blanks is stored as null, which counts as unnamed. Other names keep
  // their blanks: "   " becomes null, but " Rain " stays as typed, because trimming it would take
  // away the space before the next word.
  const changeOf = (typed: string, __undoGroupId: string) => ({
    name: typed.trim() ? typed : null,
    __undoGroupId,
  });
  // The input needs a string, so a null name is edited as an empty text. `changeOf` turns it back
  // into null.
  const saving = useAutosave({
    statusKey: `note-name-${id}`,
    stored: name ?? '',
    asRequest: (typed, undoGroupId) => requestOf(notes.update, id, changeOf(typed, undoGroupId)),
    save(typed, undoGroupId) {
      const change = changeOf(typed, undoGroupId);
      // Only the name is shown in the list. The undo group belongs to the request and is not a
      // field of the note.
      const show = withFields<Note>(id, { name: change.name });
      return saved(changeNotes(show, () => bridge.notes.update(id, change)).then(({ data }) => data));
    },
    onFailure: reportFailure,
  });
  return (
    <InputBase
      id={`note-name-${id}`}
      fullWidth
      value={saving.value}
      onChange={(event) => saving.change(event.target.value)}
      {...saving.focusHandlers}
      onKeyDown={(event) => {
        // Enter and Tab skip the menu between the name and the text. Shift+Tab in the text reaches it.
        const leadsOn = event.key === 'Enter' || (event.key === 'Tab' && !event.shiftKey);
        // While an input method is composing, Enter confirms its suggestion and must not leave the
        // field.
        if (!leadsOn || event.nativeEvent.isComposing) return;
        // Without this, Tab would go on to the menu button after `onEnter` has moved the focus.
        event.preventDefault();
        onEnter();
      }}
      placeholder={translate('notes.unnamed')}
      inputProps={{ 'aria-label': translate('notes.detail.nameLabel'), 'data-undo-scope': 'notes' }}
      sx={{ fontSize: '1.25rem', fontWeight: 500 }}
    />
  );
}

export function useNoteFailure() {
  const notify = useNotify();
  const translate = useTexts();
  return (message: string) =>
    notify(`${translate('notes.detail.saveError')}: ${message}`, { type: 'warning' });
}
