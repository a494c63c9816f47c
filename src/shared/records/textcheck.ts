import { z } from 'zod';

export const QuoteStyle = z.enum(['typographic', 'straight', 'angular', 'german']);
export type QuoteStyle = z.infer<typeof QuoteStyle>;

export const ApostrophePolicy = z.enum(['off', 'typographic', 'typewriter', 'consistent']);
export type ApostrophePolicy = z.infer<typeof ApostrophePolicy>;

export const UkrainianOrthographyMode = z.enum(['2019', '1992']);
export type UkrainianOrthographyMode = z.infer<typeof UkrainianOrthographyMode>;

export const CompoundHyphenationPolicy = z.enum(['standard', 'off']);
export type CompoundHyphenationPolicy = z.infer<typeof CompoundHyphenationPolicy>;

export const DashPunctuationPolicy = z.enum(['editorial', 'off']);
export type DashPunctuationPolicy = z.infer<typeof DashPunctuationPolicy>;

const TooLongSentenceSettings = z.object({
  enabled: z.boolean().default(true),
  maxWords: z.number().int().min(5).max(100).default(40),
});

const AutocorrectContexts = z.object({
  aiGeneratedProse: z.boolean().default(false),
  typedInput: z.boolean().default(false),
  pastedText: z.boolean().default(false),
});
/** The source of a text that autocorrect may change. */
export type AutocorrectContext = keyof z.infer<typeof AutocorrectContexts>;

const AutocorrectSettings = z.object({
  quotes: AutocorrectContexts.prefault({}),
  apostrophes: AutocorrectContexts.prefault({}),
});

const DashAutocorrectSettings = AutocorrectContexts.omit({ typedInput: true });

/** The writing checks of a novel. Without any locales, all checks are off. */
export const SpellcheckSettings = z.object({
  /** The locales, of which the first is the language of the scenes. */
  locales: z.array(z.string()).default(() => ['en-US']),
  customWords: z.array(z.string()).default(() => []),
  autoAcceptLorePossessiveForms: z.boolean().default(false),
  grammarCheckEnabled: z.boolean().default(false),
  englishNgramRulesEnabled: z.boolean().default(false),
  summarySpellcheckEnabled: z.boolean().default(true),
  summaryGrammarCheckEnabled: z.boolean().default(true),
  chatGrammarCheckEnabled: z.boolean().default(true),
  notesGrammarCheckEnabled: z.boolean().default(true),
  quoteStyle: QuoteStyle.default('typographic'),
  apostrophePolicy: ApostrophePolicy.default('consistent'),
  ukrainianOrthographyMode: UkrainianOrthographyMode.default('2019'),
  compoundHyphenationPolicy: CompoundHyphenationPolicy.default('standard'),
  dashPunctuationPolicy: DashPunctuationPolicy.default('editorial'),
  englishWordRepeatBeginningRuleEnabled: z.boolean().default(true),
  commaBeforeAndRuleEnabled: z.boolean().default(true),
  plainEnglishReplaceRuleEnabled: z.boolean().default(false),
  doubleHyphenRuleEnabled: z.boolean().default(false),
  tooLongSentence: TooLongSentenceSettings.prefault({}),
  dashAutocorrect: DashAutocorrectSettings.prefault({}),
  autocorrect: AutocorrectSettings.prefault({}),
});
export type SpellcheckSettings = z.infer<typeof SpellcheckSettings>;

type PartOf<Settings> = Settings extends readonly unknown[]
  ? Settings
  : Settings extends object
    ? { [Name in keyof Settings]?: PartOf<Settings[Name]> }
    : Settings;

/** Only what the writer has changed, since another window may have changed the rest. */
export type SpellcheckSettingsChange = PartOf<SpellcheckSettings> & {
  learntWords?: readonly string[];
  forgottenWords?: readonly string[];
};

export function defaultSpellcheckSettings(locales: readonly string[] = ['en-US']): SpellcheckSettings {
  return SpellcheckSettings.parse({ locales: [...locales] });
}

/** The kind of text: a scene ('default'), its summary, a chat draft in Markdown, or notes and lore fields. */
export const TextCheckSurface = z.enum(['default', 'summary', 'chat', 'notes']);
export type TextCheckSurface = z.infer<typeof TextCheckSurface>;

export const TextCheckLevel = z.enum(['picky', 'default']);
export type TextCheckLevel = z.infer<typeof TextCheckLevel>;

export const WordSuggestion = z.object({
  /** The word as it is first written in the text. */
  word: z.string(),
  /** The word in lower case, which is its key. */
  normalizedWord: z.string(),
  suggestions: z.array(z.string()),
});
export type WordSuggestion = z.infer<typeof WordSuggestion>;

const GrammarFindingKind = z.enum(['grammar', 'orthography']);

const offset = z.number().int().nonnegative();

/** Offsets count UTF-16 code units of the checked text. */
export const GrammarFinding = z.object({
  ruleId: z.string().min(1),
  kind: GrammarFindingKind,
  start: offset,
  end: offset,
  text: z.string(),
  /** The text before the finding. Together with `suffix` it identifies an ignored finding. */
  prefix: z.string(),
  suffix: z.string(),
  explanation: z.string(),
  replacement: z.string(),
  /** Suggested replacements. An empty one deletes the text. */
  replacements: z.array(z.string()),
});
export type GrammarFinding = z.infer<typeof GrammarFinding>;

export const SceneTextCheckResult = z.object({
  sceneId: z.string(),
  novelId: z.string().nullable(),
  contentHash: z.string().nullable(),
  checkedAt: z.string().nullable(),
  /** The misspelt words by their lower-case form. */
  words: z.record(z.string(), WordSuggestion).default(() => ({})),
  grammarFindings: z.array(GrammarFinding).default(() => []),
});
export type SceneTextCheckResult = z.infer<typeof SceneTextCheckResult>;

export const TextCheckTarget = z.object({
  type: z.enum(['scene', 'note', 'loreEntry', 'chatDraft']),
  targetId: z.string(),
  /** The part of the record: 'summary' for a scene's summary. */
  slot: z.string().default('content'),
});
export type TextCheckTarget = z.input<typeof TextCheckTarget>;

/** A request to check a text that is not saved yet. */
export const DraftTextCheckRequest = z.object({
  text: z.string(),
  novelId: z.string().nullish(),
  /** The locale, by default the novel's first one. */
  locale: z.string().nullish(),
  additionalWords: z.array(z.string()).optional(),
  surface: TextCheckSurface.default('default'),
  targetRef: TextCheckTarget.nullish(),
});
export type DraftTextCheckRequest = z.input<typeof DraftTextCheckRequest>;

export interface NgramFileStatus {
  ngramSize: 1 | 2 | 3;
  path: string;
  exists: boolean;
  sizeBytes: number | null;
  expectedSizeBytes: number | null;
  validationError: string | null;
}

export interface NgramStatus {
  language: 'en';
  /** Whether the novel uses the n-gram rules. */
  enabled: boolean;
  available: boolean;
  datasetBasePath: string;
  /** A text, or a key of the interface texts. */
  message: string | null;
  files: NgramFileStatus[];
}

/** The downloadable data: English n-grams ('en'), or Ukrainian spelling and grammar ('uk'). */
export const LanguageAssetLanguage = z.enum(['en', 'uk']);
export type LanguageAssetLanguage = z.infer<typeof LanguageAssetLanguage>;

export type LanguageAssetState =
  'installed' | 'not_installed' | 'partial' | 'invalid' | 'installing' | 'removing';

export interface LanguageAssetFileInfo {
  id: string;
  role: string;
  archiveFileName: string;
  installFileName: string;
  path: string;
  exists: boolean;
  sizeBytes: number | null;
  expectedSizeBytes: number | null;
  validationError: string | null;
}

export interface LanguageAssetInfo {
  language: LanguageAssetLanguage;
  state: LanguageAssetState;
  assetRootPath: string;
  languageDirectoryPath: string;
  installedSizeBytes: number;
  expectedInstalledSizeBytes: number | null;
  downloadSizeBytes: number | null;
  /** A text, or a key of the interface texts. */
  message: string | null;
  /** True while the program knows no address of language data. */
  isUnpublished?: boolean;
  canRemove: boolean;
  files: LanguageAssetFileInfo[];
}

export type LanguageAssetErrorCode =
  | 'manifest_unavailable'
  | 'manifest_invalid'
  | 'insufficient_space'
  | 'download_failed'
  | 'archive_mismatch'
  | 'archive_missing_entry'
  | 'install_mismatch'
  | 'assets_invalid'
  | 'assets_missing'
  | 'remove_failed'
  | 'unknown';

export interface LanguageAssetInstallPlan {
  language: LanguageAssetLanguage;
  requiresDownload: boolean;
  canInstall: boolean;
  assetRootPath: string;
  languageDirectoryPath: string;
  state: LanguageAssetState;
  downloadSizeBytes: number | null;
  expectedInstalledSizeBytes: number | null;
  requiredFreeBytes: number | null;
  availableFreeBytes: number | null;
  hasEnoughSpace: boolean;
  message: string | null;
  errorCode: LanguageAssetErrorCode | null;
}

export interface LanguageAssetProgress {
  /** From 0 to 100, not rounded. */
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond?: number;
}

type LanguageAssetPhase =
  | 'idle'
  | 'downloading'
  | 'verifying'
  | 'extracting'
  | 'validating'
  | 'removing'
  | 'ready'
  | 'cancelled'
  | 'error';

export interface LanguageAssetInstallStatus {
  language: LanguageAssetLanguage | null;
  phase: LanguageAssetPhase;
  progress: LanguageAssetProgress | null;
  currentFile: string | null;
  errorCode: LanguageAssetErrorCode | null;
  error: string | null;
}
