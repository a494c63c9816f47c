import { cleanTexts } from './settings';

interface WordToken {
  word: string;
  /** The word in lower case. */
  normalized: string;
  from: number;
  to: number;
}

/** The segmenter is made at its first use. Making it takes 15 ms, which each start of the program would wait for. */
let segmenter: Intl.Segmenter | undefined;

/** The words of a text with their offsets, in UTF-16 code units. */
export function tokenizeWords(text: string): WordToken[] {
  if (!text) return [];
  const tokens: WordToken[] = [];
  segmenter ??= new Intl.Segmenter('en-US', { granularity: 'word' });
  for (const { segment, index, isWordLike } of segmenter.segment(text)) {
    if (isWordLike) tokens.push(...wordsWithin(segment, index));
  }
  return tokens;
}

function wordsWithin(text: string, offset: number): WordToken[] {
  if (!/\p{L}/u.test(text)) return [];
  return Array.from(text.matchAll(/[\p{L}\p{M}]+(?:['’-][\p{L}\p{M}]+)*/gu), ({ 0: word, index }) => ({
    word,
    normalized: word.toLowerCase(),
    from: offset + index,
    to: offset + index + word.length,
  }));
}

/** The forms by which a check recognizes a learnt word: the whole word and each of its parts. */
export const formsOf = (word: string): string[] => [
  word.toLowerCase(),
  ...tokenizeWords(word).map(({ normalized }) => normalized),
];

/** All words that a check accepts besides the dictionary. */
export function mergeAdditionalWords(
  customWords: readonly string[],
  loreWords: readonly string[],
  extraWords: readonly string[] = [],
): string[] {
  return cleanTexts([...customWords, ...loreWords, ...extraWords]);
}
