import type { Lexicon } from '../spelling/lexicon';
import type { Passage, Span } from '../text/passage';

/** What a rule found. Without replacements the writer is only told. */
export interface Hit extends Span {
  replacements?: string[];
}

export type Category =
  'GRAMMAR' | 'CONFUSED_WORDS' | 'PUNCTUATION' | 'TYPOGRAPHY' | 'CASING' | 'STYLE' | 'TYPOS';

/**
 * One thing that writers get wrong. The examples are the rule's test: "He could [of] gone. → have" names the
 * text, what is marked in it and the first replacement; a text in `right` gives no finding.
 */
export interface Rule {
  id: string;
  message: string;
  category: Category;
  /** Runs only when it is enabled by name. */
  onRequest?: boolean;
  /** Runs only at the level "picky". */
  picky?: boolean;
  /** What the narrator must not write, but a character may say. */
  narration?: boolean;
  phrases?: Phrase[];
  find?: (passage: Passage, facts: Facts) => Iterable<Hit>;
  wrong: string[];
  right: string[];
}

/** Words to look for, written as in `phrases.ts`, and what to put in place of the bracketed ones. */
export type Phrase = [pattern: string, replacement?: Replacement];
export type Replacement = string | string[] | ((words: string[], lexicon: Lexicon) => string | string[]);

export interface Facts {
  lexicon: Lexicon;
  /** Whether the dictionary has the word, in any of its forms. */
  isWord: (word: string) => boolean;
  /** What the writer's settings tell this rule. */
  option?: unknown;
}

/** The hits of a pattern: its group `at`, or else all of it. */
export function* matches(
  passage: Passage,
  pattern: RegExp,
  replace: (match: RegExpExecArray) => string | string[] | null | undefined,
): Iterable<Hit> {
  for (const match of passage.text.matchAll(pattern) as Iterable<RegExpExecArray>) {
    const replacement = replace(match);
    if (replacement === null) continue;
    const marked = match.groups?.at ?? match[0];
    const from = match.indices?.groups?.at?.[0] ?? match.index;
    yield {
      from,
      to: from + marked.length,
      replacements: replacement === undefined ? [] : [replacement].flat(),
    };
  }
}
