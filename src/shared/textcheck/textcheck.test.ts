/*
 * Checks the text check helpers from end to end: locale codes, stored settings, the rule switches
 * made from them, and the splitting of text into words. Most expectations build on `defaults`, so
 * a changed default setting can break several tests at once. The order of rule ids matters too,
 * because `toEqual` compares lists by position.
 */
import { expect, it } from 'vitest';
import { defaultSpellcheckSettings } from '../records/textcheck';
import {
  defaultSpellcheckLocales,
  isEnglishLocale,
  normalizeCheckLocale,
  offeredSpellcheckLocales,
  SUPPORTED_CHECK_LOCALES,
} from './locales';
import { buildRuleConfig, mergeRuleConfigs } from './rule-config';
import { DASH_RULE_IDS, HYPHENATION_RULE_IDS, punctuationRuleIds } from './rules';
import { normalizeSpellcheckSettings } from './settings';
import { tokenizeWords } from './words';

/**
 * These ids also serve as the allowed locales when stored settings are read below.
 */
const offered = offeredSpellcheckLocales.map(({ id }) => id);
const defaults = defaultSpellcheckSettings();

it('offers the languages that can be checked', () => {
  expect(offered).toEqual(['en-US', 'en-GB', 'en-AU', 'en-CA', 'en-NZ', 'uk-UA']);
  expect(defaultSpellcheckLocales).toEqual(['en-US']);
  const forms = [' en ', 'en-za', 'UK-ua', 'uk', 'EN-gb', 'fr', 5];
  // The arrow function passes on only the form. Given directly to `map`, `normalizeCheckLocale`
  // would receive the index as its second argument, the fallback.
  expect(forms.map((form) => normalizeCheckLocale(form))).toEqual([
    'en-US',
    'en-ZA',
    'uk-UA',
    'uk-UA',
    'en-GB',
    'en-US',
    'en-US',
  ]);
  // An unsupported code such as `es` counts as English, but a blank one does not.
  expect(['uk', 'es', ' '].map(isEnglishLocale)).toEqual([false, true, false]);
});

// Each row holds a stored value and the fields that differ from the defaults. The expected fields
// replace whole groups, so a row for `tooLongSentence` must name both of its parts. A limit of 3
// is invalid and discards the entire group, including `enabled: false`. A list with only blank
// locales stays empty, whereas `de-DE`, which is not allowed, brings back the default list.
it.each([
  [null, {}],
  [['en-GB'], {}],
  [{ quoteStyle: 'german', unknown: 1 }, { quoteStyle: 'german' }],
  [{ quoteStyle: 'curly', apostrophePolicy: true, grammarCheckEnabled: 'yes' }, {}],
  [{ locales: [] }, { locales: [] }],
  [{ locales: [' ', ''] }, { locales: [] }],
  [{ locales: ['de-DE'] }, {}],
  [{ locales: ['en-GB', 'en-GB ', 'uk-UA'] }, { locales: ['en-GB', 'uk-UA'] }],
  [{ customWords: [' Varrow ', 'Varrow', 3, ''] }, { customWords: ['Varrow'] }],
  [{ tooLongSentence: { maxWords: 100 } }, { tooLongSentence: { enabled: true, maxWords: 100 } }],
  [{ tooLongSentence: { enabled: false, maxWords: 3 } }, {}],
  [
    { autocorrect: { quotes: { typedInput: 1 } }, dashAutocorrect: { pastedText: true } },
    { dashAutocorrect: { aiGeneratedProse: false, pastedText: true } },
  ],
])('reads stored settings %j', (stored, expected) => {
  const settings = normalizeSpellcheckSettings(stored, { allowedLocales: offered });
  expect(settings).toEqual({ ...defaults, ...expected });
});

it('creates a new settings object at every call', () => {
  defaultSpellcheckSettings().customWords.push('mine');
  defaultSpellcheckSettings().autocorrect.quotes.typedInput = true;
  expect(defaultSpellcheckSettings()).toEqual(defaults);
  // The comparison above would also pass if every call returned the same changed object. This line
  // rules that out.
  expect(defaults.autocorrect.quotes.typedInput).toBe(false);
});

it('turns settings into rule switches', () => {
  expect(buildRuleConfig(defaults, 'default', 'en-US')).toEqual({
    enabledRules: ['TAMBER_TYPOGRAPHIC_QUOTES', 'EN_CONSISTENT_APOS'],
    disabledRules: [
      'GERMAN_QUOTES',
      'EN_QUOTES',
      'TAMBER_ANGULAR_QUOTES',
      'TAMBER_STRAIGHT_QUOTES',
      'TYPOGRAPHICAL_APOSTROPHE',
      'TYPEWRITER_APOSTROPHE',
      'TWO_HYPHENS',
      'EN_PLAIN_ENGLISH_REPLACE',
      'METRIC_UNITS_EN_US',
      'METRIC_UNITS_EN_IMPERIAL',
    ],
    ruleOptions: { TAMBER_TYPOGRAPHIC_QUOTES: ['“', '”'], TOO_LONG_SENTENCE: 40 },
  });
  // Outside English only the quotation marks, the orthography and the sentence length contribute.
  expect(buildRuleConfig(defaults, 'summary', 'uk-UA')).toEqual({
    enabledRules: ['TAMBER_TYPOGRAPHIC_QUOTES'],
    disabledRules: ['GERMAN_QUOTES', 'EN_QUOTES', 'TAMBER_ANGULAR_QUOTES', 'TAMBER_STRAIGHT_QUOTES'],
    ruleOptions: {
      TAMBER_TYPOGRAPHIC_QUOTES: ['“', '”'],
      UK_ORTHOGRAPHY_STANDARD: '2019',
      TOO_LONG_SENTENCE: 40,
    },
  });
  // The metric rules are added for chats as well. They are not listed separately because
  // `punctuationRuleIds` must already contain them, and the merge drops repeats.
  expect(buildRuleConfig(defaults, 'chat', 'en-US')).toEqual({
    enabledRules: [],
    disabledRules: [...punctuationRuleIds, 'EN_PLAIN_ENGLISH_REPLACE'],
    ruleOptions: { TOO_LONG_SENTENCE: 40 },
  });
  const strict = { ...defaults, compoundHyphenationPolicy: 'off', dashPunctuationPolicy: 'off' } as const;
  const disabled = buildRuleConfig(strict, 'default')!.disabledRules;
  const off = [...HYPHENATION_RULE_IDS, ...DASH_RULE_IDS, 'TWO_HYPHENS'];
  expect(HYPHENATION_RULE_IDS).toHaveLength(177);
  // Four quotation mark rules and two apostrophe rules come first, so the hyphen and dash rules
  // start at index 6.
  expect(disabled.slice(6, 6 + off.length)).toEqual(off);
});

it('merges rule switches, the later option winning', () => {
  const withOption = (value: number) => ({
    enabledRules: [],
    disabledRules: ['B'],
    ruleOptions: { A: value },
  });
  expect(mergeRuleConfigs(undefined, undefined)).toBeUndefined();
  // `B` is disabled twice but listed once, and `A` ends as 2.
  expect(mergeRuleConfigs(withOption(1), undefined, withOption(2))).toEqual(withOption(2));
});

it.each([
  ['don’t stop', ['don’t', 'stop']],
  ["rock'n'roll", ["rock'n'roll"]],
  ['3 cats', ['cats']],
  ['well-known', ['well', 'known']],
  ['𝒳 🦊 Їжак', ['𝒳', 'Їжак']],
])('finds the words of "%s"', (text, words) => {
  const tokens = tokenizeWords(text);
  expect(tokens.map(({ word }) => word)).toEqual(words);
  // Offsets count UTF-16 units: `𝒳` and the fox take two each, so `Їжак` runs from 6 to 10.
  for (const { word, from, to } of tokens) expect(text.slice(from, to)).toBe(word);
});

it('knows every locale that it offers', () => {
  expect(SUPPORTED_CHECK_LOCALES).toEqual(expect.arrayContaining(offered));
});
