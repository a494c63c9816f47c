/*
 * Lists the notes of the open novel, with a button for a new one and a choice of order. The order
 * lives in `NotesSidebar`, because the bar changes it and the list applies it. Which note is open
 * is decided outside and comes in as `activeNoteId`. A new note goes through the same `select` as
 * a click on a card, so it opens at once.
 */
import Add from '@mui/icons-material/Add';
import { Box, Button, MenuItem, Stack, TextField, Typography } from '@mui/material';
import { useEventCallback } from '@mui/material/utils';
import { memo, useMemo, useState } from 'react';
import { useLocale, useNotify } from 'react-admin';
import { plainTextToDoc } from '#shared/documents/index';
import type { Note } from '#shared/records/notes';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { useArrowKeyList } from '../kit/lists/arrow-key-list';
import { LoadingIndicator } from '../kit/lists/LoadingIndicator';
import { useOpenNovelId } from '../kit/open-novel-id';
import { newRow, useCreation, withNew } from '../kit/records/pending-changes';
import { useWholeList } from '../kit/records/whole-list';
import { NoteCard } from './NoteCard';
import { useNoteName } from './note-names';

interface NotesSidebarProps {
  activeNoteId: string | null;
  onSelectNote: (id: string) => void;
}

/**
 * The values are also the endings of the translation keys for the choices, so a new order needs a
 * text of its own.
 */
type Order = 'updatedAt' | 'name';

export function NotesSidebar({ activeNoteId, onSelectNote }: NotesSidebarProps) {
  const [order, setOrder] = useState<Order>('updatedAt');
  // The caller may pass a new function with each render. This wrapper stays the same and calls the
  // latest one, without which `memo` on the bar and the cards would have no effect.
  const select = useEventCallback(onSelectNote);
  return (
    <Stack spacing={2}>
      <NotesBar order={order} onOrder={setOrder} onCreated={select} />
      <NoteList order={order} activeNoteId={activeNoteId} onSelectNote={select} />
    </Stack>
  );
}

interface NotesBarProps {
  order: Order;
  onOrder: (order: Order) => void;
  onCreated: (id: string) => void;
}

/** The controls above the list. They do not render again when a note is opened. */
const NotesBar = memo(function NotesBar({ order, onOrder, onCreated }: NotesBarProps) {
  const translate = useTexts();
  return (
    <Box sx={{ display: 'flex', alignItems: 'end', gap: 1 }}>
      <NewNoteButton onCreated={onCreated} />
      <TextField
        select
        size="small"
        margin="none"
        fullWidth
        label={translate('notes.sidebar.sortLabel')}
        value={order}
        onChange={({ target }) => onOrder(target.value as Order)}
        slotProps={{
          select: { SelectDisplayProps: { 'aria-label': translate('notes.sidebar.sortAria') } },
        }}
      >
        {(['updatedAt', 'name'] as const).map((choice) => (
          <MenuItem key={choice} value={choice}>
            {translate(`notes.sidebar.sort.${choice}`)}
          </MenuItem>
        ))}
      </TextField>
    </Box>
  );
});

function NoteList({ order, activeNoteId, onSelectNote }: NotesSidebarProps & { order: Order }) {
  const translate = useTexts();
  const novelId = useOpenNovelId();
  // Without an open novel there is nothing to filter by, so the query waits.
  const { data, isLoading } = useWholeList('notes', { filter: { novelId } }, { enabled: Boolean(novelId) });
  const notes = useOrdered(data, order);
  // The ids go in as they are displayed, so the arrow keys follow the chosen order.
  const { list, stopOf } = useArrowKeyList(
    notes.map(({ id }) => id),
    activeNoteId,
  );
  // `data` is undefined until the first answer, so the hint for an empty list does not appear
  // while the notes load.
  return (
    <>
      {isLoading && <LoadingIndicator />}
      {data?.length === 0 && (
        <Box sx={{ textAlign: 'center', py: 4 }}>
          <Typography variant="subtitle1">{translate('notes.sidebar.emptyTitle')}</Typography>
          <Typography variant="body2" color="text.secondary">
            {translate('notes.sidebar.emptyDescription')}
          </Typography>
        </Box>
      )}
      <Stack spacing={1} {...list}>
        {notes.map((note) => (
          <NoteCard
            key={note.id}
            note={note}
            isActive={note.id === activeNoteId}
            onSelect={onSelectNote}
            isTabStop={stopOf(note.id).tabIndex === 0}
          />
        ))}
      </Stack>
    </>
  );
}

/**
 * One shared array stands in for missing data. A new `[]` with each render would make `useMemo`
 * below sort again each time.
 */
const noNotes: readonly Note[] = [];

function useOrdered(notes = noNotes, order: Order): Note[] {
  const nameOf = useNoteName();
  const locale = useLocale();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the name for unnamed notes changes only with the language
  return useMemo(() => {
    const { compare } = new Intl.Collator(locale);
    // Settles ties, so that notes with equal names or times do not change places between renders.
    // Two unnamed notes, for example, compare as equal and are then ordered by id.
    const byId = (one: Note, other: Note) => (one.id < other.id ? -1 : 1);
    // `toSorted` returns a copy, because the array belongs to the query. Times are subtracted in
    // reverse to put the latest first: with 100 for one and 300 for the other, the result is 200
    // and the other leads.
    return notes.toSorted((one, other) =>
      order === 'name'
        ? compare(nameOf(one), nameOf(other)) || byId(one, other)
        : Date.parse(other.updatedAt) - Date.parse(one.updatedAt) || byId(one, other),
    );
  }, [notes, order, locale]);
}

/**
 * Creates a note and opens it with the focus meant for its name. The button is disabled without a
 * novel, since the row needs its id.
 */
function NewNoteButton({ onCreated }: { onCreated: (id: string) => void }) {
  const novelId = useOpenNovelId();
  const translate = useTexts();
  const notify = useNotify();
  const createNote = useCreation<Note[]>('notes', novelId);
  const begin = () => {
    // The id is made here and not taken from the answer. The row in the list, the request, the
    // selection and the selector of the name field therefore all refer to the same note.
    const note = { ...newRow(), novelId, name: null, content: plainTextToDoc('') };
    createNote({
      show: withNew<Note>(note),
      request: () => bridge.notes.create(note),
      draw: () => onCreated(note.id),
      field: `#note-name-${note.id}`,
      onFailure: (message) =>
        notify(`${translate('notes.sidebar.createError')}: ${message}`, { type: 'warning' }),
    });
  };
  return (
    <Button
      variant="outlined"
      startIcon={<Add />}
      aria-label={translate('notes.sidebar.newAria')}
      disabled={!novelId}
      onClick={begin}
      sx={{ flexShrink: 0 }}
    >
      {translate('notes.sidebar.new_note')}
    </Button>
  );
}
