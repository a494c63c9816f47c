import {
  createAnnotatedInputFromMarkdown,
  createTool,
  type EngineMatch,
  probeLanguageAssets,
  type Tool,
} from '#ruleproof';
import type { GrammarFinding, TextCheckLevel, WordSuggestion } from '#shared/records/textcheck';
import { isEnglishLocale, normalizeCheckLocale } from '#shared/textcheck/locales';
import type { RuleConfig } from '#shared/textcheck/rule-config';
import { GRAMMAR_ONLY_RULE_IDS } from '#shared/textcheck/rules';
import { tokenizeWords } from '#shared/textcheck/words';
import { findCommaBeforeAndFindings } from './comma-before-and';
import { byPlace, cleanReplacements, toFinding } from './findings';
import {
  probeEnglishNgramDataset,
  resolveAssetRoot,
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
  /** English only. */
  deriveEnglishPossessivesFromAdditionalWords?: boolean;
}

export interface TextCheckRunOutput {
  /** The misspelt words by their lower-case form. */
  words: Record<string, WordSuggestion>;
  grammarFindings: GrammarFinding[];
  /** The language's data is not there: nothing was looked at. */
  skipped?: true;
}

const nothing = (): TextCheckRunOutput => ({ words: {}, grammarFindings: [] });

/** Checks one text. It holds its thread while it runs, which is why checks run on workers. */
export async function runTextCheck(input: TextCheckRunInput): Promise<TextCheckRunOutput> {
  if (!input.text.trim()) return nothing();
  const annotation =
    input.inputFormat === 'markdown' ? createAnnotatedInputFromMarkdown(input.text) : undefined;
  const rawText = annotation?.rawText ?? input.text;
  const checkedText = annotation?.plainText ?? input.text;
  if (!checkedText.trim()) return nothing();

  const locale = normalizeCheckLocale(input.locale);
  const tool = await toolFor(locale, input.level, input.ngramsEnabled);
  if (!tool) return { ...nothing(), skipped: true };
  const { matches } = tool.checkDetailed(checkedText, {
    level: levelOf(input.level),
    additionalWords: input.additionalWords,
    useAdditionalWordsForSuggestions: input.useAdditionalWordsForSuggestions,
    deriveEnglishPossessivesFromAdditionalWords:
      isEnglishLocale(locale) && input.deriveEnglishPossessivesFromAdditionalWords,
    enabledRules: input.enabledRules,
    disabledRules: input.disabledRules,
    ruleOptions: input.ruleOptions,
  });
  const inText = annotation
    ? matches
        .filter(({ fromPos, toPos }) => annotation.isTextSpan(fromPos, toPos))
        .map((match) => ({ ...match, ...annotation.mapSpan(match.fromPos, match.toPos) }))
        .filter((match) => !isHeadingName(rawText, match))
    : matches;
  const [words, rest] = splitMatches(rawText, inText);
  const findings = rest
    .map((match) => readGrammarMatch(rawText, match))
    .filter(({ start, end }) => end > start);
  const missingCommas = findCommaBeforeAndFindings(
    { locale, rawText, checkedText, annotation, disabledRules: input.disabledRules },
    findings,
  );
  return { words: fileWords(rawText, words), grammarFindings: [...findings, ...missingCommas].sort(byPlace) };
}

/** "## H2 notes" names its own level; that is no word to check. */
function isHeadingName(rawText: string, { fromPos, toPos }: EngineMatch): boolean {
  const line = rawText.slice(rawText.lastIndexOf('\n', fromPos - 1) + 1, fromPos);
  return /^H[1-6]$/.test(rawText.slice(fromPos, toPos)) && /^[ \t]{0,3}#{1,6}[ \t]+$/.test(line);
}

function splitMatches(rawText: string, matches: EngineMatch[]): [words: EngineMatch[], rest: EngineMatch[]] {
  const isWord = ({ ruleId, issueType, fromPos, toPos }: EngineMatch) =>
    (issueType.toLowerCase() === 'misspelling' || ruleId.startsWith('MORFOLOGIK_RULE_')) &&
    !GRAMMAR_ONLY_RULE_IDS.includes(ruleId) &&
    tokenizeWords(rawText.slice(fromPos, toPos)).length <= 1;
  return [matches.filter(isWord), matches.filter((match) => !isWord(match))];
}

function fileWords(rawText: string, matches: EngineMatch[]): Record<string, WordSuggestion> {
  const words = new Map<string, WordSuggestion>();
  for (const { fromPos, toPos, replacements } of matches) {
    const word = rawText.slice(fromPos, toPos).trim();
    const suggestions = cleanReplacements(replacements);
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

/** One tool for every locale, level and choice of n-grams. Making one is slow, so they live until a reset. */
const engineToolCache = new Map<string, Promise<Tool>>();
let ngramDatasetIsUsable: boolean | undefined;

const levelOf = (level: unknown): TextCheckLevel => (level === 'picky' ? 'picky' : 'default');

/** None when the data that the language needs is not installed. */
async function toolFor(locale: string, level: unknown, ngramsEnabled?: boolean): Promise<Tool | undefined> {
  const rootPath = resolveAssetRoot();
  if (locale === 'uk-UA') {
    const { manifestPresent, assets } = probeLanguageAssets({ language: 'uk', rootPath });
    if (!manifestPresent || assets.some(({ installed }) => !installed)) return undefined;
  }
  const wantsNgrams = ngramsEnabled === true;
  const key = `${locale}:${levelOf(level)}:${wantsNgrams ? 'ngrams-on' : 'ngrams-off'}`;
  let tool = engineToolCache.get(key);
  if (!tool) {
    const datasetBasePath = resolveEnglishNgramDatasetBasePath();
    const usable = wantsNgrams && isEnglishLocale(locale) && isNgramDatasetUsable(datasetBasePath);
    tool = createTool({
      profile: 'full',
      language: locale,
      level: levelOf(level),
      assets: { rootPath },
      ngrams: usable ? { enabled: true, datasetBasePath } : { enabled: false },
    });
    engineToolCache.set(key, tool);
    tool.catch(() => engineToolCache.delete(key));
  }
  // Damaged Ukrainian data counts as none; its state says what is wrong with it.
  return locale === 'uk-UA' ? tool.catch(() => undefined) : tool;
}

function isNgramDatasetUsable(basePath: string): boolean {
  ngramDatasetIsUsable ??= probeEnglishNgramDataset(basePath).available;
  return ngramDatasetIsUsable;
}

/** Loads a language before its first text comes. */
export async function warmUpTextCheck(locale: string, level: TextCheckLevel): Promise<void> {
  const tool = await toolFor(normalizeCheckLocale(locale), level);
  tool?.checkDetailed('Warmup');
}

/** Forgets every tool and what is known of the n-gram data, and lets go of their files. */
export async function resetRunnerCaches(): Promise<void> {
  const tools = [...engineToolCache.values()];
  engineToolCache.clear();
  ngramDatasetIsUsable = undefined;
  for (const tool of await Promise.allSettled(tools)) {
    if (tool.status === 'fulfilled') tool.value.dispose();
  }
}
