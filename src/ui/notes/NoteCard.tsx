/*
 * Draws one note in the sidebar list as a button with its name and the beginning of its text. It
 * holds no state: the list decides which card is active and which one the Tab key reaches, and a
 * click only passes the id back.
 */
import { ButtonBase, Typography } from '@mui/material';
import { memo } from 'react';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { Note } from '#shared/records/notes';
import { useTexts } from '../i18n/use-texts';
import { listCardSx } from '../kit/lists/list-card';
import { useNoteName } from './note-names';

interface NoteCardProps {
  note: Note;
  isActive: boolean;
  onSelect: (id: string) => void;
  /** Whether the Tab key reaches this card. The arrow keys reach every card. */
  isTabStop: boolean;
}

const PREVIEW_CHARACTERS = 80;

/**
 * Because of `memo`, a card renders again only when one of its props or the language changes. This
 * needs an `onSelect` that stays the same between renders of the list.
 */
export const NoteCard = memo(function NoteCard({ note, isActive, onSelect, isTabStop }: NoteCardProps) {
  const translate = useTexts();
  const name = useNoteName()(note);
  const text = docToPlainText(note.content as EditorDocument | null);
  // A run of line breaks becomes one space, so "Rain\n\nWind" reads "Rain Wind". A text of nothing
  // but blanks ends up empty, and the second line is then left out.
  const preview = text.replace(/[\r\n]+/g, ' ').trim();
  // `leaveCard` finds the open note by the mere presence of `aria-current`, so an inactive card
  // must not have the attribute, not even as "false".
  return (
    <ButtonBase
      data-stop={note.id}
      tabIndex={isTabStop ? 0 : -1}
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
});
