/*
 * Runs a text through the rule engine and divides its matches into misspelt words and grammar
 * findings. Markdown is first reduced to plain text for the engine, and the matches are then
 * mapped back, so that positions refer to the raw text. Checks with the same locale, level and
 * wish for n-grams share one tool, which lives until the caches are reset. If Ukrainian data is
 * missing, the result is empty and marked as skipped instead of an error.
 */
import { createAnnotatedInputFromMarkdown, createTool, type EngineMatch, type Tool } from '#ruleproof';
import { probeLanguageAssets } from '#ruleproof/language-data';
import type { GrammarFinding, TextCheckLevel, WordSuggestion } from '#shared/records/textcheck';
import { isEnglishLocale, normalizeCheckLocale } from '#shared/textcheck/locales';
import type { RuleConfig } from '#shared/textcheck/rule-config';
import { GRAMMAR_ONLY_RULE_IDS } from '#shared/textcheck/rules';
import { tokenizeWords } from '#shared/textcheck/words';
import { byPosition, cleanReplacements, toFinding } from './findings';
import {
  languageDataFolder,
  probeEnglishNgramDataset,
  resolveEnglishNgramDatasetBasePath,
} from './ngram-status';

export interface TextCheckRunInput extends Partial<RuleConfig> {
  text: string;
  inputFormat?: 'markdown';
  locale: string;
  level?: TextCheckLevel;
  ngramsEnabled?: boolean;
  additionalWords?: string[];
  useAdditionalWordsForSuggestions?: boolean;
  /** Accepts possessive forms of the additional words. English only. */
  deriveEnglishPossessivesFromAdditionalWords?: boolean;
}

export interface TextCheckRunOutput {
  /** The misspelt words by their lower-case form. */
  words: Record<string, WordSuggestion>;
  grammarFindings: GrammarFinding[];
  /** Set if the text was not checked because the language data is missing. */
  skipped?: true;
}

const emptyOutput = (): TextCheckRunOutput => ({ words: {}, grammarFindings: [] });

/** Checks a text. It blocks its thread meanwhile, so it runs in workers. */
export async function runTextCheck(input: TextCheckRunInput): Promise<TextCheckRunOutput> {
  if (!input.text.trim()) return emptyOutput();
  const annotation =
    input.inputFormat === 'markdown' ? createAnnotatedInputFromMarkdown(input.text) : undefined;
  const rawText = annotation?.rawText ?? input.text;
  const checkedText = annotation?.plainText ?? input.text;
  // Markdown can consist of markup alone, so the text is tested again after the markup is gone.
  if (!checkedText.trim()) return emptyOutput();

  const locale = normalizeCheckLocale(input.locale);
  const { level = 'default' } = input;
  const tool = await toolFor(locale, level, input.ngramsEnabled);
  if (!tool) return { ...emptyOutput(), skipped: true };
  const { matches } = tool.checkDetailed(checkedText, {
    level,
    additionalWords: input.additionalWords,
    useAdditionalWordsForSuggestions: input.useAdditionalWordsForSuggestions,
    deriveEnglishPossessivesFromAdditionalWords:
      isEnglishLocale(locale) && input.deriveEnglishPossessivesFromAdditionalWords,
    enabledRules: input.enabledRules,
    disabledRules: input.disabledRules,
    ruleOptions: input.ruleOptions,
  });
  // The order matters. `isTextSpan` takes positions in the plain text, so it runs before `mapSpan`
  // replaces them. `isHeadingName` reads the raw text and needs the mapped ones.
  const inText = annotation
    ? matches
        .filter(({ fromPos, toPos }) => annotation.isTextSpan(fromPos, toPos))
        .map((match) => ({ ...match, ...annotation.mapSpan(match.fromPos, match.toPos) }))
        .filter((match) => !isHeadingName(rawText, match))
    : matches;
  const [misspellings, others] = splitMatches(rawText, inText);
  return {
    words: groupByWord(rawText, misspellings),
    grammarFindings: others
      .map((match) => readGrammarMatch(rawText, match))
      .filter(({ start, end }) => end > start)
      .sort(byPosition),
  };
}

/** Whether the match is a heading's name for its own level, as in "## H2 notes". It is not a mistake. */
function isHeadingName(rawText: string, { fromPos, toPos }: EngineMatch): boolean {
  // In "## H2 notes" the match starts at 3. `lastIndexOf` finds no line break and returns -1, so
  // the line starts at 0 and `line` is "## ", which has only hashes and a space.
  const line = rawText.slice(rawText.lastIndexOf('\n', fromPos - 1) + 1, fromPos);
  return /^H[1-6]$/.test(rawText.slice(fromPos, toPos)) && /^[ \t]{0,3}#{1,6}[ \t]+$/.test(line);
}

/**
 * Each match lands in exactly one list. A spelling match that covers two words goes to the others,
 * where `readGrammarMatch` marks it as orthography, because "misspelling" contains "spell".
 */
function splitMatches(
  rawText: string,
  matches: EngineMatch[],
): [misspellings: EngineMatch[], others: EngineMatch[]] {
  const isMisspelling = ({ ruleId, issueType, fromPos, toPos }: EngineMatch) =>
    (issueType.toLowerCase() === 'misspelling' || ruleId.startsWith('MORFOLOGIK_RULE_')) &&
    !GRAMMAR_ONLY_RULE_IDS.includes(ruleId) &&
    tokenizeWords(rawText.slice(fromPos, toPos)).length <= 1;
  return [matches.filter(isMisspelling), matches.filter((match) => !isMisspelling(match))];
}

/**
 * Merges matches whose words differ only in case. "Teh" followed by "teh" gives one entry under
 * "teh" with the word "Teh" and the suggestions of both, without duplicates. Positions are not
 * kept.
 */
function groupByWord(rawText: string, matches: EngineMatch[]): Record<string, WordSuggestion> {
  // A plain object would find inherited members for words such as "constructor", a Map does not.
  const words = new Map<string, WordSuggestion>();
  for (const { fromPos, toPos, replacements } of matches) {
    const word = rawText.slice(fromPos, toPos).trim();
    const suggestions = cleanReplacements(replacements);
    // Two words with a dash between them are no misspelling.
    if (!word || (suggestions.length === 0 && /[—–‒―]/.test(word))) continue;
    const normalizedWord = word.toLowerCase();
    const earlier = words.get(normalizedWord);
    words.set(normalizedWord, {
      word: earlier?.word ?? word,
      normalizedWord,
      suggestions: [...new Set([...(earlier?.suggestions ?? []), ...suggestions])],
    });
  }
  return Object.fromEntries(words);
}

function readGrammarMatch(rawText: string, match: EngineMatch): GrammarFinding {
  const { ruleId, issueType, category, fromPos, toPos, message, replacements } = match;
  const isOrthography = /typo|spell/i.test(issueType) || category.id.toUpperCase() === 'TYPOS';
  return toFinding(rawText, {
    ruleId,
    kind: isOrthography && !GRAMMAR_ONLY_RULE_IDS.includes(ruleId) ? 'orthography' : 'grammar',
    start: fromPos,
    end: toPos,
    explanation: message.trim(),
    replacements,
  });
}

/** Checking tools by locale, level and use of n-grams. Creating one is slow, so they are kept until a reset. */
const engineToolCache = new Map<string, Promise<Tool>>();
/**
 * Undefined until an English check first asks for n-grams. The answer is then kept until a reset.
 */
let ngramDatasetIsUsable: boolean | undefined;

/** Returns undefined when the language data is not installed. */
async function toolFor(locale: string, level: TextCheckLevel, wantsNgrams = false) {
  const rootPath = languageDataFolder();
  // This comes before the lookup of a kept tool, so data that was removed in the meantime is
  // noticed.
  if (locale === 'uk-UA') {
    const { manifestPresent, assets } = probeLanguageAssets({ language: 'uk', rootPath });
    if (!manifestPresent || assets.some(({ installed }) => !installed)) return undefined;
  }
  // The key holds the wish for n-grams, not whether their data was usable. A tool that was created
  // without the data therefore stays in use until a reset, even if the data is installed later.
  const key = `${locale}:${level}:${wantsNgrams}`;
  let tool = engineToolCache.get(key);
  if (!tool) {
    const datasetBasePath = resolveEnglishNgramDatasetBasePath();
    const usable = wantsNgrams && isEnglishLocale(locale) && isNgramDatasetUsable(datasetBasePath);
    tool = createTool({
      language: locale,
      level,
      assets: { rootPath },
      ngrams: usable ? { enabled: true, datasetBasePath } : { enabled: false },
    });
    // The promise is stored before it settles, so checks that start together share one creation.
    engineToolCache.set(key, tool);
    // A failed creation is forgotten, so the next check tries again. This handler does not hide
    // the failure from callers, who wait for `tool` itself.
    tool.catch(() => engineToolCache.delete(key));
  }
  // Damaged Ukrainian data counts as missing. `buildLanguageAssetInfo` describes the damage.
  return locale === 'uk-UA' ? tool.catch(() => undefined) : tool;
}

function isNgramDatasetUsable(basePath: string): boolean {
  // `??=` keeps false as well, so a missing dataset is not probed again. After the first call
  // `basePath` has no influence.
  ngramDatasetIsUsable ??= probeEnglishNgramDataset(basePath).available;
  return ngramDatasetIsUsable;
}

/** Loads a language before its first check. */
export async function warmUpTextCheck(locale: string, level: TextCheckLevel): Promise<void> {
  // No n-grams are requested here. A check that wants them has another key and creates its own
  // tool.
  const tool = await toolFor(normalizeCheckLocale(locale), level);
  tool?.checkDetailed('Warmup');
}

/** Closes all tools and their files, and forgets the state of the n-gram data. */
export async function resetRunnerCaches(): Promise<void> {
  const tools = [...engineToolCache.values()];
  // Emptied before the wait below, so a check that starts meanwhile creates a new tool and does
  // not get one that is about to be disposed of.
  engineToolCache.clear();
  ngramDatasetIsUsable = undefined;
  // With `Promise.all`, one failed creation would keep the other tools from being disposed of.
  for (const tool of await Promise.allSettled(tools)) {
    if (tool.status === 'fulfilled') tool.value.dispose();
  }
}
