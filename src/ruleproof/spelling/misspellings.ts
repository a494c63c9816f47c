import { likeOriginal } from '../rules/phrases';
import { type Passage, type Span, type Token, withStraightApostrophes } from '../text/passage';
import { SimilarWords } from './similar';
import type { Speller } from './speller';
import { inStandard, type Standard } from './ukrainian-standards';
import { borrowedExpressions } from './vocabulary';

interface SpellingOptions {
  /** Words that are correct although the dictionary does not have them, in upper or lower case. */
  additionalWords?: readonly string[];
  suggestAdditionalWords?: boolean;
  acceptPossessives?: boolean;
  /** The spelling standard for Ukrainian texts. */
  standard?: Standard;
}

interface Misspelling extends Span {
  replacements: string[];
}

/** The number of different misspelt words in one check that get suggestions, because each search takes time. */
const MAX_LOOKUPS_PER_CHECK = 200;

export function findMisspellings(
  passage: Passage,
  speller: Speller,
  options: SpellingOptions,
): Misspelling[] {
  const ownWords = new OwnWords(options);
  const found: Misspelling[] = [];
  const unknown = new Set<string>();
  let borrowed: Span[] | undefined;
  const add = ({ from, to }: Span, word: string, suggestions: string[]) =>
    found.push({ from, to, replacements: [...new Set([...ownWords.similarTo(word), ...suggestions])] });
  for (const token of passage.tokens) {
    if (token.kind !== 'word' || ownWords.accepts(token.text)) continue;
    const standardForm = options.standard && inStandard(token.lower, options.standard);
    if (standardForm) {
      add(token, token.text, [likeOriginal(standardForm, token.text)]);
      continue;
    }
    if (token.text.includes('-') && speller.isCorrect(token.text)) continue;
    for (const part of partsOf(token)) {
      const word = withStraightApostrophes(part.text);
      if (ownWords.accepts(word) || isWord(word, passage.text[part.to], speller, ownWords)) continue;
      borrowed ??= borrowedExpressions(passage.text);
      if (borrowed.some(({ from, to }) => from <= part.from && part.to <= to)) continue;
      unknown.add(word);
      add(part, word, unknown.size > MAX_LOOKUPS_PER_CHECK ? [] : speller.suggest(word));
    }
  }
  return found;
}

function partsOf(token: Token): (Span & { text: string })[] {
  return Array.from(token.text.matchAll(/[^-‑]+/g), ({ 0: text, index }) => ({
    text,
    from: token.from + index,
    to: token.from + index + text.length,
  }));
}

const contraction = /^(.{2,})'(?:s|d|ll|ve|re)$/i;
/** Parts of hyphenated words that are no words, as in "pre-war". */
const prefixes = /^(?:re|ex|co|pre|non|un|anti|semi|mid|ultra|pseudo|neo|pro|multi|half)$/i;

function isWord(word: string, after: string | undefined, speller: Speller, ownWords: OwnWords): boolean {
  if (word.length === 1 || /\p{N}/u.test(word) || /^[\p{Lu}]{2,5}s?$/u.test(word) || prefixes.test(word))
    return true;
  if (speller.isCorrect(word)) return true;
  // The writer decides whether an added word may have a possessive.
  const fullWord = contraction.exec(word)?.[1];
  if (fullWord && !ownWords.has(fullWord) && speller.isCorrect(fullWord)) return true;
  const undone = /^un(.{3,}(?:ed|ing|en|able|ly))$/i.exec(word)?.[1];
  if (undone && speller.isCorrect(undone)) return true;
  // "Goin’" and "nooo" are spoken language and no misspellings.
  if (/^['’]$/.test(after ?? '') && /in$/i.test(word) && speller.isCorrect(`${word}g`)) return true;
  if (!/([aeiouhmnrszly])\1\1/i.test(word)) return false;
  return ['$1', '$1$1'].some((kept) => speller.isCorrect(word.replace(/(.)\1{2,}/gi, kept)));
}

/** The names and words that the writer has added. */
class OwnWords {
  private readonly words: Map<string, string>;
  private readonly suggested: SimilarWords | undefined;
  private readonly possessives: boolean;

  constructor({ additionalWords = [], suggestAdditionalWords, acceptPossessives }: SpellingOptions) {
    const single = additionalWords.flatMap((words) => [words, ...words.split(/[\s-]+/)]);
    this.words = new Map(single.map((word) => [keyOf(word), word]));
    this.suggested = suggestAdditionalWords ? new SimilarWords(this.words.keys()) : undefined;
    this.possessives = acceptPossessives ?? false;
  }

  has(word: string): boolean {
    return this.words.has(keyOf(word));
  }

  accepts(word: string): boolean {
    if (this.has(word)) return true;
    const owner = /^(.+)['’]s?$/i.exec(word)?.[1];
    if (this.possessives && owner !== undefined) return this.accepts(owner);
    // A family name can have a plural: "the Hallorans".
    return /^\p{Lu}.*s$/u.test(word) && this.has(word.slice(0, -1));
  }

  similarTo(word: string): string[] {
    // A short word resembles too many others.
    if (!this.suggested || word.length < 4) return [];
    const maxDistance = word.length > 6 ? 2 : 1;
    return this.suggested.of(keyOf(word), maxDistance).map((own) => this.words.get(own)!);
  }
}

const keyOf = (word: string) => withStraightApostrophes(word.toLowerCase());
