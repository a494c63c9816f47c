import { ButtonBase, Typography } from '@mui/material';
import { useTranslate } from 'react-admin';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { Note } from '#shared/records/notes';
import type { ListStop } from '../kit/lists/arrow-key-list';
import { listCardSx } from '../kit/lists/list-card';
import { useNoteName } from './note-names';

interface NoteCardProps {
  note: Note;
  isActive: boolean;
  onSelect: (id: string) => void;
  stop: ListStop;
}

const PREVIEW_CHARACTERS = 80;

export function NoteCard({ note, isActive, onSelect, stop }: NoteCardProps) {
  const translate = useTranslate();
  const name = useNoteName()(note);
  const text = docToPlainText(note.content as EditorDocument | null);
  const preview = text.replace(/[\r\n]+/g, ' ').trim();
  return (
    <ButtonBase
      {...stop}
      aria-label={translate('notes.card.ariaLabel', { name })}
      aria-current={isActive || undefined}
      onClick={() => onSelect(note.id)}
      sx={listCardSx(isActive)}
    >
      <Typography
        component="span"
        variant="subtitle2"
        noWrap
        sx={{ display: 'block', fontStyle: note.name?.trim() ? undefined : 'italic' }}
      >
        {name}
      </Typography>
      {preview && (
        <Typography component="span" variant="body2" color="text.secondary" noWrap sx={{ display: 'block' }}>
          {preview.slice(0, PREVIEW_CHARACTERS)}
        </Typography>
      )}
    </ButtonBase>
  );
}
