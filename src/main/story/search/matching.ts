import type { EntitySearchMode, SearchExcerpt, TextRange } from '#shared/records/search';
import {
  beginsWord,
  collapseWhitespace,
  cutAt,
  foldText,
  prepareSearch,
  type TextOccurrence,
  WORDS,
} from '#shared/text-occurrences';

interface SearchMatchOptions {
  query: string;
  mode: EntitySearchMode;
  caseSensitive: boolean;
  /** The largest distance, in words, at which the query's words count as near each other. */
  proximityWindow?: number;
}

export interface SearchMatchAnalysis {
  normalizedQuery: string;
  queryTokens: string[];
  phraseMatches: TextOccurrence[];
  /** The places of the query's words. They do not overlap. */
  tokenMatches: TextOccurrence[];
  /** The phrase or word matches, depending on the search mode. */
  matches: TextOccurrence[];
  occurrenceCount: number;
  /** 4 for the phrase, 3 for all words near each other, 2 for all words, 1 for some words, 0 for no match. */
  matchBucket: number;
}

/**
 * Whether the end of a word is ignored. Ukrainian names are declined, so that "Марко" must also find "Маркові". One or
 * two letters, such as "на", begin too many other words.
 */
export const hasChangingEnd = (query: string) =>
  /[\p{Script=Cyrillic}'-]{2}\p{Script=Cyrillic}$/u.test(query);

export function analyzeSearchMatch(text: string, options: SearchMatchOptions): SearchMatchAnalysis {
  const { mode, caseSensitive, proximityWindow = 8 } = options;
  const query = collapseWhitespace(options.query);
  const queryTokens = [...new Set(foldText(query, caseSensitive).split(' '))].filter((token) => token);
  const find = prepareSearch(text, caseSensitive);

  const phraseMatches = find(query, { wholeWord: false });
  const occurrences = queryTokens.map((token) =>
    hasChangingEnd(token)
      ? find(token, { wholeWord: false }).filter(({ from }) => beginsWord(text, from))
      : find(token, { wholeWord: true }),
  );
  const tokenMatches = mergeRanges(occurrences.flat());
  const hasAllWords = occurrences.length > 0 && occurrences.every((places) => places.length > 0);

  const matches = mode === 'exact_phrase' ? phraseMatches : tokenMatches;
  const isMatch = mode === 'all_words' ? hasAllWords : matches.length > 0;
  const bucket = () => {
    if (phraseMatches.length) return 4;
    if (!hasAllWords) return 1;
    return areNear(text, occurrences, proximityWindow) ? 3 : 2;
  };
  return {
    normalizedQuery: query,
    queryTokens,
    phraseMatches,
    tokenMatches,
    matches: isMatch ? matches : [],
    occurrenceCount: isMatch ? matches.length : 0,
    matchBucket: isMatch ? bucket() : 0,
  };
}

function mergeRanges(occurrences: TextOccurrence[]): TextOccurrence[] {
  const merged: TextOccurrence[] = [];
  for (const next of occurrences.sort((one, other) => one.from - other.from || one.to - other.to)) {
    const last = merged.at(-1);
    if (!last || next.from > last.to) merged.push({ ...next });
    else if (next.to > last.to) {
      last.text += next.text.slice(last.to - next.from);
      last.to = next.to;
    }
  }
  return merged;
}

/** Whether all tokens occur within the given number of words. */
function areNear(text: string, occurrences: TextOccurrence[][], proximityWindow: number): boolean {
  const tokenAt = new Map(
    occurrences.flatMap((places, token) => places.map(({ from }) => [from, token] as const)),
  );
  const lastSeen = new Map<number, number>();
  let wordCount = 0;
  for (const { index } of text.matchAll(WORDS)) {
    wordCount += 1;
    const token = tokenAt.get(index);
    if (token === undefined) continue;
    lastSeen.set(token, wordCount);
    const isComplete = lastSeen.size === occurrences.length;
    if (isComplete && wordCount - Math.min(...lastSeen.values()) < proximityWindow) return true;
  }
  return false;
}

/** Short excerpts around the first matches, each with all matches inside it. */
export function buildSearchSnippets(
  text: string,
  matches: TextRange[],
  { windowChars = 32, maxSnippets = 3 } = {},
): SearchExcerpt[] {
  const excerpts: SearchExcerpt[] = [];
  for (const match of matches) {
    if (excerpts.length >= maxSnippets) break;
    const start = cutAt(text, Math.max(0, match.from - windowChars));
    const end = cutAt(text, Math.min(text.length, match.to + windowChars));
    const ellipsis = start > 0 ? '…' : '';
    const excerpt = ellipsis + text.slice(start, end) + (end < text.length ? '…' : '');
    // In a short text, the excerpts around several matches are the same.
    if (excerpts.some((made) => made.text === excerpt)) continue;
    const shift = ellipsis.length - start;
    const highlightRanges = matches
      .filter((other) => other.from < end && other.to > start)
      .map((other) => ({ from: Math.max(other.from, start) + shift, to: Math.min(other.to, end) + shift }));
    excerpts.push({ text: excerpt, highlightRanges });
  }
  return excerpts;
}
