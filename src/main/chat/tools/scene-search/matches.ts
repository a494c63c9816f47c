/*
 * Finds a phrase in a text regardless of case and cuts an excerpt around each match.
 */
import { cutAt, findTextOccurrences } from '#shared/text-occurrences';

export interface TextMatch {
  matchIndex: number;
  excerpt: string;
}

export function findTextMatches(
  text: string,
  query: string,
  excerptSize: number,
  limit: number,
): TextMatch[] {
  return findTextOccurrences(text, { query, caseSensitive: false, wholeWord: false })
    .slice(0, limit)
    .map(({ from, to }) => ({
      matchIndex: from,
      excerpt: buildMatchExcerpt(text, from, to - from, excerptSize),
    }));
}

/** Returns the match with some of the text around it. */
export function buildMatchExcerpt(text: string, offset: number, length: number, size: number): string {
  // Half of `size` goes to each side, but at least 10 characters; the match itself comes on top.
  // Offset 16, length 5 and size 20 give the range 6 to 31.
  const radius = Math.max(10, Math.floor(size / 2));
  const start = cutAt(text, Math.max(0, offset - radius));
  const end = cutAt(text, Math.min(text.length, offset + length + radius));
  return `${start > 0 ? '…' : ''}${text.slice(start, end).trim()}${end < text.length ? '…' : ''}`;
}
