import { irregularVerbs } from './irregular-verbs';

/**
 * The word classes of English words, derived from the dictionary: the endings that an entry allows show whether it is a
 * verb, a noun or an adjective.
 */
export class Lexicon {
  /** The endings of each word, as letters: D -ed, G -ing, M -'s, P -ness, R -er, S -s, T -est, Y -ly. */
  private readonly endings = new Map<string, string>();
  private readonly baseOfPast = new Map<string, string>();
  private readonly pasts = new Map<string, { past: string; participle: string }>();

  constructor(dictionary: string) {
    for (const line of dictionary.split('\n')) {
      const slash = line.indexOf('/');
      if (slash === -1) this.endings.set(line, '');
      else this.endings.set(line.slice(0, slash), line.slice(slash + 1));
    }
    for (const [base, past, participle] of irregularVerbs) {
      this.pasts.set(base, { past, participle });
      if (past !== base) this.baseOfPast.set(past, base);
    }
  }

  private acceptsEnding(word: string, ending: string): boolean {
    return this.endings.get(word)?.includes(ending) ?? false;
  }

  knows(word: string): boolean {
    return (
      this.endings.has(word) || this.stem(word, 's') !== undefined || this.stem(word, 'ed') !== undefined
    );
  }

  isNoun(word: string): boolean {
    return this.owns(word) || this.isPlural(word);
  }

  /** Whether the word has a form with 's. */
  private owns(word: string): boolean {
    return this.acceptsEnding(word, 'M') || this.endings.has(`${word}'s`);
  }

  /** Whether the word is a singular noun that has a plural. */
  isSingular(word: string): boolean {
    const hasPlural =
      /(?:man|child|brother|wife|foot|tooth)$/.test(word) ||
      this.acceptsEnding(word, 'S') ||
      this.endings.has(`${word}s`);
    return this.owns(word) && hasPlural && !this.isPlural(word);
  }

  isPlural(word: string): boolean {
    // The dictionary has "wings" and "buildings" as forms of verbs.
    const stem = this.stem(word, 's') ?? (word.endsWith('ings') ? word.slice(0, -1) : undefined);
    return stem !== undefined && this.owns(stem);
  }

  isAdjective(word: string): boolean {
    // Nouns such as "friend" and "day" can also take -ly.
    return (
      this.acceptsEnding(word, 'P') ||
      this.acceptsEnding(word, 'T') ||
      (this.acceptsEnding(word, 'Y') && !this.acceptsEnding(word, 'S') && !this.isSingular(word))
    );
  }

  /** Whether the word is a comparative: "colder", but not "walker". */
  isComparative(word: string): boolean {
    return stems(word, 'er').some((stem) => this.acceptsEnding(stem, 'R') && this.acceptsEnding(stem, 'T'));
  }

  isGerund(word: string): boolean {
    // The dictionary has "getting" as a word of its own.
    const isDoubled = /(.)\1ing$/.test(word) && this.isVerb(word.slice(0, -4));
    return isDoubled || stems(word, 'ing').some((stem) => this.acceptsEnding(stem, 'G'));
  }

  isVerb(word: string): boolean {
    return (
      this.acceptsEnding(word, 'G') || this.pasts.has(word) || this.endings.has(`${word}${word.at(-1)}ing`)
    );
  }

  /** Whether the word is a base form and never a past tense: "walk", but not "found" or "put". */
  isPlainVerb(word: string): boolean {
    return this.isVerb(word) && !this.baseOfPast.has(word) && this.pasts.get(word)?.past !== word;
  }

  /** The adjective from which an adverb with -ly is formed. */
  adjectiveOf(adverb: string): string | undefined {
    // "Friendly" is an adjective itself.
    const stem = adverb.endsWith('ly') && !this.acceptsEnding(adverb, 'T') ? adverb.slice(0, -2) : '';
    return this.acceptsEnding(stem, 'Y') ? stem : undefined;
  }

  /** The base form of a past tense. Undefined if the word may itself be a base form, such as "put". */
  baseOf(past: string): string | undefined {
    const base = this.baseOfPast.get(past) ?? this.stem(past, 'ed');
    return base !== undefined && !this.acceptsEnding(past, 'G') ? base : undefined;
  }

  /**
   * The base form for places where no past tense is possible, even if the word has another meaning: "did not saw", "did
   * not felt".
   */
  baseOfMisplaced(past: string): string | undefined {
    return /^(?:lay|wound|ground|bound|shed)$/.test(past)
      ? undefined
      : (this.baseOfPast.get(past) ?? this.baseOf(past));
  }

  /** The participle of a past tense; undefined if both are the same. "Went" gives "gone". */
  participleOf(past: string): string | undefined {
    // Pictures are hung, people are not.
    if (past === 'hanged') return undefined;
    const base = this.baseOf(past);
    const forms = base === undefined ? undefined : this.pasts.get(base);
    return forms && forms.participle !== past ? forms.participle : undefined;
  }

  private stem(word: string, ending: 's' | 'ed'): string | undefined {
    const flag = ending === 's' ? 'S' : 'D';
    return stems(word, ending).find((stem) => this.acceptsEnding(stem, flag));
  }
}

/** The possible stems of a word with this ending: "tries" gives "trie" and "try". */
function stems(word: string, ending: 's' | 'ed' | 'er' | 'ing'): string[] {
  if (!word.endsWith(ending) || word.length < ending.length + 2) return [];
  const stem = word.slice(0, -ending.length);
  if (ending === 's') {
    if (stem.endsWith('ie')) return [`${stem.slice(0, -2)}y`, stem];
    return /(?:[sxz]|[cs]h)e$/.test(stem) ? [stem.slice(0, -1), stem] : [stem];
  }
  // "Lying" comes from "lie".
  if (ending === 'ing') return [stem, `${stem}e`, stem.replace(/y$/, 'ie')];
  // "cared" comes from "care", not from "car".
  return stem.endsWith('i') ? [`${stem.slice(0, -1)}y`] : [`${stem}e`, stem];
}
