import Add from '@mui/icons-material/Add';
import { Box, Button, MenuItem, Stack, TextField, Typography } from '@mui/material';
import { useMemo, useState } from 'react';
import { useLocale, useNotify, useTranslate } from 'react-admin';
import { plainTextToDoc } from '#shared/documents/index';
import type { Note } from '#shared/records/notes';
import { bridge } from '../kit/bridge';
import { useArrowKeyList } from '../kit/lists/arrow-key-list';
import { LoadingIndicator } from '../kit/lists/LoadingIndicator';
import { newRow, useCreation, withNew } from '../kit/records/pending-changes';
import { useOpenNovelId } from '../kit/records/refreshers';
import { useWholeList } from '../kit/records/whole-list';
import { NoteCard } from './NoteCard';
import { useNoteName } from './note-names';

interface NotesSidebarProps {
  activeNoteId: string | null;
  onSelectNote: (id: string | null) => void;
}

type Order = 'updatedAt' | 'name';

export function NotesSidebar({ activeNoteId, onSelectNote }: NotesSidebarProps) {
  const translate = useTranslate();
  const novelId = useOpenNovelId();
  const [order, setOrder] = useState<Order>('updatedAt');
  const { data, isLoading } = useWholeList('notes', { filter: { novelId } }, { enabled: Boolean(novelId) });
  const notes = useOrdered(data ?? [], order);
  const { list, stopOf } = useArrowKeyList(
    notes.map(({ id }) => id),
    activeNoteId,
  );
  return (
    <Stack spacing={2}>
      <Box sx={{ display: 'flex', gap: 1 }}>
        <NewNoteButton novelId={novelId} onCreated={onSelectNote} />
        <TextField
          select
          size="small"
          margin="none"
          fullWidth
          label={translate('notes.sidebar.sortLabel')}
          value={order}
          onChange={({ target }) => setOrder(target.value as Order)}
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
            stop={stopOf(note.id)}
          />
        ))}
      </Stack>
    </Stack>
  );
}

function useOrdered(notes: readonly Note[], order: Order): Note[] {
  const nameOf = useNoteName();
  const locale = useLocale();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the name for unnamed notes changes only with the language
  return useMemo(() => {
    const { compare } = new Intl.Collator(locale);
    const byId = (one: Note, other: Note) => (one.id < other.id ? -1 : 1);
    return notes.toSorted((one, other) =>
      order === 'name'
        ? compare(nameOf(one), nameOf(other)) || byId(one, other)
        : Date.parse(other.updatedAt) - Date.parse(one.updatedAt) || byId(one, other),
    );
  }, [notes, order, locale]);
}

function NewNoteButton(props: { novelId: string | null; onCreated: (id: string) => void }) {
  const { novelId, onCreated } = props;
  const translate = useTranslate();
  const notify = useNotify();
  const createNote = useCreation<Note[]>('notes', novelId);
  const begin = () => {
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
      {translate('notes.sidebar.new', { context: 'note' })}
    </Button>
  );
}
