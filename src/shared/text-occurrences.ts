import { AFTER_APOSTROPHE, plainCharacters } from './apostrophes';
import type { TextRange } from './records/search';

export interface TextOccurrence extends TextRange {
  /** The text between the offsets. */
  text: string;
}

export interface OccurrenceOptions {
  query: string;
  caseSensitive: boolean;
  wholeWord: boolean;
}

/** Matches words of letters, digits and underscores. */
export const WORDS = /[\p{L}\p{N}_]+/gu;
const WORD_START = /^[\p{L}\p{N}_]/u;
const WORD_END = /[\p{L}\p{N}_]$/u;
/** An apostrophe inside a word, with the letters around it. */
const JOINED_LETTERS = new RegExp(`^\\p{L}'${AFTER_APOSTROPHE}$`, 'iu');

/** Replaces each run of spaces and line breaks with one space. Single spaces are skipped, which is much faster. */
export function collapseWhitespace(text: string | null | undefined): string {
  return text ? text.replace(/[^\S ]\s*| \s+/g, ' ').trim() : '';
}

/** Converts to lower case without changing the length, so that offsets stay valid. */
function foldCase(text: string): string {
  const lower = text.toLocaleLowerCase();
  if (lower.length === text.length) return lower;
  return Array.from(text, (character) => character.toLocaleLowerCase().slice(0, character.length)).join('');
}

/** The form in which texts are compared. */
export const foldText = (text: string, caseSensitive = false) =>
  plainCharacters(caseSensitive ? text : foldCase(text));

/** The nearest place for a cut that does not split a surrogate pair. */
export function cutAt(text: string, position: number): number {
  return (text.codePointAt(position - 1) ?? 0) > 0xffff ? position + 1 : position;
}

/** Finds the trimmed query, from left to right and without overlaps. */
export function findTextOccurrences(text: string, options: OccurrenceOptions): TextOccurrence[] {
  return prepareSearch(text, options.caseSensitive)(options.query, options);
}

/** Prepares a text for several queries. */
export function prepareSearch(text: string, caseSensitive: boolean) {
  const searched = foldText(text, caseSensitive);
  return (query: string, { wholeWord }: Pick<OccurrenceOptions, 'wholeWord'>): TextOccurrence[] => {
    const foldedQuery = foldText(query.trim(), caseSensitive);
    const occurrences: TextOccurrence[] = [];
    if (!foldedQuery) return occurrences;
    let from = searched.indexOf(foldedQuery);
    while (from >= 0) {
      const to = from + foldedQuery.length;
      if (!wholeWord || standsAlone(text, from, to))
        occurrences.push({ from, to, text: text.slice(from, to) });
      from = searched.indexOf(foldedQuery, to);
    }
    return occurrences;
  };
}

const isJoinedAt = (text: string, apostrophe: number) =>
  JOINED_LETTERS.test(plainCharacters(text.slice(Math.max(0, apostrophe - 1), apostrophe + 2)));
// Two code units are checked, since one character may take both.
export const beginsWord = (text: string, from: number) =>
  !WORD_END.test(text.slice(Math.max(0, from - 2), from)) && !isJoinedAt(text, from - 1);
const standsAlone = (text: string, from: number, to: number) =>
  beginsWord(text, from) && !WORD_START.test(text.slice(to, to + 2)) && !isJoinedAt(text, to);
