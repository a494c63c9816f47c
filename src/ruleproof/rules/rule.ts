import type { Lexicon } from '../spelling/lexicon';
import type { Passage, Span } from '../text/passage';

/** A finding of a rule. Without replacements, the writer only gets the message. */
export interface Hit extends Span {
  replacements?: string[];
}

export type Category =
  'GRAMMAR' | 'CONFUSED_WORDS' | 'PUNCTUATION' | 'TYPOGRAPHY' | 'CASING' | 'STYLE' | 'TYPOS';

/**
 * A check for one kind of mistake. The examples are the test of the rule: "He could [of] gone. → have" has the marked
 * text and its first replacement. In the texts of `right`, the rule must find nothing.
 */
export interface Rule {
  id: string;
  /** The explanation for the writer. "{replacement}" stands for the first replacement, which depends on the settings. */
  message: string;
  category: Category;
  /** Runs only when it is enabled by name. */
  onRequest?: boolean;
  /** Runs only at the level "picky". */
  picky?: boolean;
  /** True for mistakes of the narrator that are allowed in speech. */
  narration?: boolean;
  phrases?: Phrase[];
  find?: (passage: Passage, facts: Facts) => Iterable<Hit>;
  wrong: string[];
  right: string[];
}

/** A phrase to look for, in the syntax of `phrases.ts`, and the replacement for the words in brackets. */
export type Phrase = [pattern: string, replacement?: Replacement];
export type Replacement = string | string[] | ((words: string[], lexicon: Lexicon) => string | string[]);

export interface Facts {
  lexicon: Lexicon;
  /** Whether the dictionary has the word, in any of its forms. */
  isWord: (word: string) => boolean;
  /** The value of the writer's setting for this rule. */
  option?: unknown;
}

/**
 * Finds all matches of a pattern. If it has a group `at`, only that group is marked. `replace` returns null for a match
 * that is no mistake, and undefined for a mistake without a replacement.
 */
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
