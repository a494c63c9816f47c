/*
 * Names a note for display: trimmed, or with the translated text for unnamed notes.
 */
import type { Note } from '#shared/records/notes';
import { useTexts } from '../i18n/use-texts';

export function useNoteName() {
  const translate = useTexts();
  return ({ name }: Pick<Note, 'name'>) => name?.trim() || translate('notes.unnamed');
}
