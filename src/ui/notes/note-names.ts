import { useTranslate } from 'react-admin';
import type { Note } from '#shared/records/notes';

export function useNoteName() {
  const translate = useTranslate();
  return ({ name }: Pick<Note, 'name'>) => name?.trim() || translate('notes.unnamed');
}
