import { findUnlikelyWords, NGRAM_RULE } from './ngrams/confusions';
import { Ngrams } from './ngrams/dataset';
import { englishRules } from './rules/english';
import { findPhrases } from './rules/phrases';
import type { Category, Hit, Rule } from './rules/rule';
import { usualApostropheOf, withApostrophe } from './rules/typography';
import { ukrainianRules } from './rules/ukrainian';
import { Lexicon } from './spelling/lexicon';
import { findMisspellings } from './spelling/misspellings';
import { Speller } from './spelling/speller';
import type { Standard } from './spelling/ukrainian-standards';
import { readPassage } from './text/passage';

interface ToolSettings {
  /** "en-US", "en-GB", "en-CA", "en-AU", "en-NZ", "en-ZA" or "uk-UA". */
  language: string;
  level?: 'picky' | 'default';
  /** The folder with the language data that is not part of the engine. */
  assets: { rootPath: string };
  ngrams?: { enabled: false } | { enabled: true; datasetBasePath: string };
}

export interface CheckOptions {
  level?: 'picky' | 'default';
  /** Words that are correct although the dictionary does not have them. */
  additionalWords?: readonly string[];
  useAdditionalWordsForSuggestions?: boolean;
  deriveEnglishPossessivesFromAdditionalWords?: boolean;
  enabledRules?: readonly string[];
  disabledRules?: readonly string[];
  ruleOptions?: Readonly<Record<string, unknown>>;
}

/** A finding of the engine. Offsets count UTF-16 code units of the given text. */
export interface EngineMatch {
  ruleId: string;
  fromPos: number;
  toPos: number;
  message: string;
  replacements: string[];
  issueType: string;
  category: { id: string };
}

const issueTypes: Record<Category, string> = {
  GRAMMAR: 'grammar',
  CONFUSED_WORDS: 'grammar',
  PUNCTUATION: 'typographical',
  TYPOGRAPHY: 'typographical',
  CASING: 'typographical',
  STYLE: 'style',
  TYPOS: 'typographical',
};

let lexicon: Promise<Lexicon> | undefined;

/** The lexicon of word classes. They are the same in all English-speaking countries, so one dictionary is enough. */
function englishLexicon(): Promise<Lexicon> {
  lexicon ??= import('dictionary-en').then(
    ({ default: { dic } }) => new Lexicon(Buffer.from(dic).toString()),
  );
  return lexicon;
}

/** Loads a language. All slow work is done here once, so that checks are fast and synchronous. */
export async function createTool({ language, level, assets, ngrams }: ToolSettings): Promise<Tool> {
  const speller = await Speller.load(language, assets.rootPath);
  const english = language.startsWith('en');
  return new Tool(
    language,
    level ?? 'default',
    speller,
    english ? await englishLexicon() : new Lexicon(''),
    english ? englishRules : ukrainianRules,
    english && ngrams?.enabled ? new Ngrams(ngrams.datasetBasePath) : undefined,
  );
}

/** Checks texts of one language for misspellings and broken rules. */
export class Tool {
  constructor(
    private readonly language: string,
    private readonly level: 'picky' | 'default',
    private readonly speller: Speller,
    private readonly lexicon: Lexicon,
    private readonly rules: readonly Rule[],
    private readonly ngrams: Ngrams | undefined,
  ) {}

  checkDetailed(text: string, options: CheckOptions = {}): { matches: EngineMatch[] } {
    const passage = readPassage(text);
    const misspelt = findMisspellings(passage, this.speller, {
      additionalWords: options.additionalWords,
      suggestAdditionalWords: options.useAdditionalWordsForSuggestions,
      acceptPossessives: options.deriveEnglishPossessivesFromAdditionalWords,
      standard:
        this.language === 'uk-UA' ? (options.ruleOptions?.UK_ORTHOGRAPHY_STANDARD as Standard) : undefined,
    }).map(
      ({ from, to, replacements }): EngineMatch => ({
        ruleId: `MORFOLOGIK_RULE_${this.language.toUpperCase().replace('-', '_')}`,
        fromPos: from,
        toPos: to,
        message:
          this.language === 'uk-UA' ? 'Цього слова немає у словнику.' : 'This word is not in the dictionary.',
        replacements,
        issueType: 'misspelling',
        category: { id: 'TYPOS' },
      }),
    );
    // If two rules mark the same words, only the first finding is kept.
    const brokenRules = new Map<string, EngineMatch>();
    for (const { rule, from, to, replacements = [] } of this.findBrokenRules(passage, options)) {
      const range = `${from}:${to}`;
      if (brokenRules.has(range)) continue;
      brokenRules.set(range, {
        ruleId: rule.id,
        fromPos: from,
        toPos: to,
        message: rule.message.replace('{replacement}', () => replacements[0]!),
        replacements,
        issueType: issueTypes[rule.category],
        category: { id: rule.category },
      });
    }
    const matches = [...misspelt, ...brokenRules.values()].sort(
      (a, b) => a.fromPos - b.fromPos || a.toPos - b.toPos,
    );
    // The dictionaries have straight apostrophes, and most rules curly ones.
    const apostrophe = usualApostropheOf(text);
    if (apostrophe)
      for (const match of matches)
        match.replacements = match.replacements.map((words) => withApostrophe(words, apostrophe));
    return { matches };
  }

  private *findBrokenRules(
    passage: ReturnType<typeof readPassage>,
    { level = this.level, enabledRules = [], disabledRules = [], ruleOptions = {} }: CheckOptions,
  ): Iterable<Hit & { rule: Pick<Rule, 'id' | 'message' | 'category'> }> {
    const enabled = new Set(enabledRules);
    const disabled = new Set(disabledRules);
    const runs = ({ id, onRequest, picky }: Pick<Rule, 'id' | 'onRequest' | 'picky'>) => {
      if (disabled.has(id)) return false;
      if (enabled.has(id)) return true;
      return !onRequest && (!picky || level === 'picky');
    };
    const facts = {
      lexicon: this.lexicon,
      isWord: (word: string) => this.speller.isCorrect(word),
    };
    yield* findPhrases(passage, this.rules, runs, this.lexicon);
    for (const rule of this.rules) {
      if (!rule.find || !runs(rule)) continue;
      for (const hit of rule.find(passage, { ...facts, option: ruleOptions[rule.id] }))
        yield { rule, ...hit };
    }
    if (this.ngrams && runs(NGRAM_RULE)) {
      for (const hit of findUnlikelyWords(passage, this.ngrams)) yield { rule: NGRAM_RULE, ...hit };
    }
  }

  /** Frees the dictionary and closes its files. */
  dispose() {
    this.speller.dispose();
    this.ngrams?.close();
  }
}
