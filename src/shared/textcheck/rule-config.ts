/*
 * Turns the spellcheck settings, the kind of text and its locale into lists of enabled and
 * disabled rules, plus options for some rules. `buildRuleConfig` collects a partial config for
 * each group of settings, fills the gaps with `toConfig` and joins the results with
 * `mergeRuleConfigs`. Groups that concern only English are left out for other locales.
 */
import type { SpellcheckSettings, TextCheckSurface } from '../records/textcheck';
import { isEnglishLocale } from './locales';
import { DASH_RULE_IDS, HYPHENATION_RULE_IDS, METRIC_UNIT_RULE_IDS, punctuationRuleIds } from './rules';

/** An option of a rule, such as a pair of quotation marks or a word limit. */
type RuleOption = string | number | readonly string[];

/** Enabled and disabled rules. Without any, a config is `undefined` and never an empty record. */
export interface RuleConfig {
  enabledRules: string[];
  disabledRules: string[];
  ruleOptions?: Record<string, RuleOption>;
}

interface Part {
  enable?: readonly string[];
  disable?: readonly string[];
  options?: Record<string, RuleOption>;
}

/**
 * Repeated ids are kept once, at their first position. For options the later config wins: `{ A: 1
 * }` followed by `{ A: 2 }` gives `{ A: 2 }`. An id that one config enables and another disables
 * stays in both lists, so the parts must not contradict each other.
 */
export function mergeRuleConfigs(...configs: (RuleConfig | undefined)[]): RuleConfig | undefined {
  const enabledRules = [...new Set(configs.flatMap((config) => config?.enabledRules ?? []))];
  const disabledRules = [...new Set(configs.flatMap((config) => config?.disabledRules ?? []))];
  const ruleOptions = Object.assign({}, ...configs.map((config) => config?.ruleOptions));
  const hasOptions = Object.keys(ruleOptions).length > 0;
  if (enabledRules.length === 0 && disabledRules.length === 0 && !hasOptions) return undefined;
  return { enabledRules, disabledRules, ...(hasOptions && { ruleOptions }) };
}

/** The config for a kind of text and a locale. Without a locale, the text counts as English. */
export function buildRuleConfig(
  settings: SpellcheckSettings,
  surface: TextCheckSurface,
  locale?: string | null,
): RuleConfig | undefined {
  const isEnglish = !locale || isEnglishLocale(locale);
  const isRelaxed = surface === 'chat' || surface === 'notes';
  // In chats and notes, a fixed list of disabled punctuation rules takes the place of the
  // quotation mark settings, so `quoteStyle` has no effect there.
  const parts = [
    isRelaxed ? { disable: punctuationRuleIds } : quotes(settings),
    orthography(settings, locale),
  ];
  if (isEnglish && !isRelaxed) parts.push(apostrophes(settings), hyphensAndDashes(settings));
  if (isEnglish) parts.push(...switches(settings), { disable: METRIC_UNIT_RULE_IDS });
  return mergeRuleConfigs(...[...parts, sentenceLength(settings)].map(toConfig));
}

function toConfig({ enable = [], disable = [], options }: Part): RuleConfig {
  return { enabledRules: [...enable], disabledRules: [...disable], ruleOptions: options };
}

/**
 * Enables the rule of the chosen style and disables the rules of the others, so that they cannot
 * demand different marks. `typographic` and `german` share a rule and differ only in the pair
 * passed as its option. The other two styles have no pair, and the merge skips their undefined
 * options.
 */
function quotes({ quoteStyle }: SpellcheckSettings): Part {
  const [rule, pair] = {
    typographic: ['TAMBER_TYPOGRAPHIC_QUOTES', ['“', '”']],
    german: ['TAMBER_TYPOGRAPHIC_QUOTES', ['„', '“']],
    straight: ['TAMBER_STRAIGHT_QUOTES', undefined],
    angular: ['TAMBER_ANGULAR_QUOTES', undefined],
  }[quoteStyle] as [string, string[] | undefined];
  const quoteRules = ['TAMBER_ANGULAR_QUOTES', 'TAMBER_STRAIGHT_QUOTES', 'TAMBER_TYPOGRAPHIC_QUOTES'];
  return {
    enable: [rule],
    disable: ['GERMAN_QUOTES', 'EN_QUOTES', ...quoteRules.filter((id) => id !== rule)],
    options: pair && { [rule]: pair },
  };
}

/**
 * The locale must match exactly: a bare `uk` sets no option.
 */
function orthography({ ukrainianOrthographyMode }: SpellcheckSettings, locale?: string | null): Part {
  return locale === 'uk-UA' ? { options: { UK_ORTHOGRAPHY_STANDARD: ukrainianOrthographyMode } } : {};
}

function apostrophes({ apostrophePolicy }: SpellcheckSettings): Part {
  const rules = {
    typographic: 'TYPOGRAPHICAL_APOSTROPHE',
    typewriter: 'TYPEWRITER_APOSTROPHE',
    consistent: 'EN_CONSISTENT_APOS',
  };
  // With `off` there is no chosen rule, so the filter below removes nothing and all three rules
  // are disabled.
  const apostropheRule = apostrophePolicy === 'off' ? undefined : rules[apostrophePolicy];
  return {
    enable: apostropheRule ? [apostropheRule] : [],
    disable: Object.values(rules).filter((id) => id !== apostropheRule),
  };
}

function hyphensAndDashes(settings: SpellcheckSettings): Part {
  return {
    disable: [
      ...(settings.compoundHyphenationPolicy === 'off' ? HYPHENATION_RULE_IDS : []),
      ...(settings.dashPunctuationPolicy === 'off' ? DASH_RULE_IDS : []),
      ...(settings.doubleHyphenRuleEnabled ? [] : ['TWO_HYPHENS']),
    ],
  };
}

/** English rules with a setting of their own. */
function switches(settings: SpellcheckSettings): Part[] {
  const disableUnless = (enabled: boolean, rule: string): Part => (enabled ? {} : { disable: [rule] });
  return [
    disableUnless(settings.englishWordRepeatBeginningRuleEnabled, 'ENGLISH_WORD_REPEAT_BEGINNING_RULE'),
    disableUnless(settings.commaBeforeAndRuleEnabled, 'COMMA_BEFORE_AND'),
    disableUnless(settings.plainEnglishReplaceRuleEnabled, 'EN_PLAIN_ENGLISH_REPLACE'),
  ];
}

/**
 * The word limit is passed on only while the check is on.
 */
function sentenceLength({ tooLongSentence }: SpellcheckSettings): Part {
  return tooLongSentence.enabled
    ? { options: { TOO_LONG_SENTENCE: tooLongSentence.maxWords } }
    : { disable: ['TOO_LONG_SENTENCE'] };
}
