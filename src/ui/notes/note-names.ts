import { useTranslate } from 'react-admin';
import type { Note } from '#shared/records/notes';

/** Returns the name of a note, or the text for an unnamed one. */
export function useNoteName() {
  const translate = useTranslate();
  return ({ name }: Pick<Note, 'name'>) => name?.trim() || translate('notes.unnamed');
}
