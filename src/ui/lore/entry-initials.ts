import { AFTER_APOSTROPHE, plainCharacters } from '#shared/apostrophes';

const apostropheInWord = new RegExp(`'(?=${AFTER_APOSTROPHE})`, 'giu');
const start = (text: string, length: number) => [...text].slice(0, length).join('').toUpperCase();

/** Two letters or digits in any script, for places without room for the name of an entry. */
export function entryInitials(name: string | null | undefined, fallback: string): string {
  const text = plainCharacters((name?.trim() || fallback).normalize('NFC')).replace(apostropheInWord, '');
  const [first = '', second] = text.match(/[\p{L}\p{M}\d]+/gu) ?? [];
  if (second) return start(first, 1) + start(second, 1);
  return start(first || fallback.replace(/[^\p{L}\d]/gu, ''), 2);
}
