import { useTranslate } from 'react-admin';
import type { Note } from '#shared/records/notes';

/** What a note is called wherever it is named. */
export function useNoteName() {
  const translate = useTranslate();
  return ({ name }: Pick<Note, 'name'>) => name?.trim() || translate('notes.unnamed');
}
