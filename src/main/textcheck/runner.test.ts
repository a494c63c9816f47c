/*
 * Runs the real engine on short texts, with the folder of the language data set through an
 * environment variable before each test and restored after it. The tests of settings go through
 * `check`, which builds the rule config from the settings and returns just the ids of the rules
 * that fired. The other tests call `runTextCheck` directly to see words, positions and the skipped
 * state, or compare rule ids with those of the engine.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  defaultSpellcheckSettings,
  type SpellcheckSettings,
  type TextCheckSurface,
} from '#shared/records/textcheck';
import { buildRuleConfig } from '#shared/textcheck/rule-config';
import { punctuationRuleIds } from '#shared/textcheck/rules';
import { englishRules } from '../../ruleproof/rules/english';
import { resetRunnerCaches, runTextCheck } from './runner';

beforeEach(() => {
  vi.stubEnv('TAMBERLYN_TEXT_CHECK_ASSET_ROOT', 'test/fixtures/grammar');
});
afterEach(() => vi.unstubAllEnvs());

/**
 * A rule that fires at several places is listed once, in the order of its first finding. Misspelt
 * words are not part of the result.
 */
async function check(
  text: string,
  changes: Partial<SpellcheckSettings> = {},
  surface: TextCheckSurface = 'default',
) {
  const settings = { ...defaultSpellcheckSettings(), ...changes };
  const rules = buildRuleConfig(settings, surface, 'en-US');
  const { grammarFindings } = await runTextCheck({ text, locale: 'en-US', level: 'picky', ...rules });
  return [...new Set(grammarFindings.map(({ ruleId }) => ruleId))];
}

it('separates misspelt words from grammar, with positions', async () => {
  // "Teh cat, teh dog. " has 18 characters and "He could " 9 more, which puts "of" at 27. Both
  // forms of "teh" share one lower-case key, while `word` keeps the first form, "Teh".
  const text = 'Teh cat, teh dog. He could of gone. She laughed and he left.';
  const { words, grammarFindings } = await runTextCheck({ text, locale: 'en', level: 'picky' });
  expect(Object.keys(words)).toEqual(['teh']);
  expect(words.teh).toMatchObject({ word: 'Teh', suggestions: expect.arrayContaining(['The', 'the']) });
  expect(grammarFindings).toMatchObject([
    {
      ruleId: 'COULD_OF',
      kind: 'grammar',
      start: 27,
      text: 'of',
      prefix: 'Teh cat, teh dog. He could',
      suffix: 'gone. She laughed and he left',
    },
    { ruleId: 'COMMA_BEFORE_AND', kind: 'grammar', text: 'laughed and', replacement: 'laughed, and' },
  ]);
});

it('reports positions in the original Markdown', async () => {
  // "H2" names its own heading, and "teh" stands only in inline code and in a link target, so none
  // of them may be reported. The position of "of" has to count the hashes and asterisks before it.
  const text = '## H2 notes\n\nHe **could** of `teh` gone, and [tihs](http://teh.example/teh) too.';
  const { words, grammarFindings } = await runTextCheck({ text, locale: 'en-US', inputFormat: 'markdown' });
  expect(Object.keys(words)).toEqual(['tihs']);
  expect(grammarFindings).toMatchObject([{ ruleId: 'COULD_OF', start: text.indexOf('of `'), text: 'of' }]);
});

/** For each rule: a text with a mistake, and settings that switch the rule on and off. */
it.each<[string, string, Partial<SpellcheckSettings>, Partial<SpellcheckSettings>]>([
  ['TAMBER_STRAIGHT_QUOTES', '“No,” she said.', { quoteStyle: 'straight' }, {}],
  ['TAMBER_ANGULAR_QUOTES', '“No,” she said.', { quoteStyle: 'angular' }, {}],
  ['TAMBER_TYPOGRAPHIC_QUOTES', '“No,” she said.', { quoteStyle: 'german' }, {}],
  ['TYPEWRITER_APOSTROPHE', 'It’s late.', { apostrophePolicy: 'typewriter' }, {}],
  [
    'TYPOGRAPHICAL_APOSTROPHE',
    "It's late.",
    { apostrophePolicy: 'typographic' },
    { apostrophePolicy: 'off' },
  ],
  ['EN_CONSISTENT_APOS', "It’s late. He's gone.", {}, { apostrophePolicy: 'off' }],
  ['YEAR_OLD_HYPHEN', 'A five year old boy cried.', {}, { compoundHyphenationPolicy: 'off' }],
  ['MID_HYPHEN', 'She stopped mid sentence.', {}, { compoundHyphenationPolicy: 'off' }],
  ['DASH_RULE', 'He stopped - then he ran.', {}, { dashPunctuationPolicy: 'off' }],
  ['TWO_HYPHENS', 'He stopped--then he ran.', { doubleHyphenRuleEnabled: true }, {}],
  ['COMMA_BEFORE_AND', 'She laughed and he left.', {}, { commaBeforeAndRuleEnabled: false }],
  [
    'ENGLISH_WORD_REPEAT_BEGINNING_RULE',
    'Then he rose. Then he ate. Then he left.',
    {},
    { englishWordRepeatBeginningRuleEnabled: false },
  ],
  [
    'EN_PLAIN_ENGLISH_REPLACE',
    'He stopped in order to listen.',
    { plainEnglishReplaceRuleEnabled: true },
    {},
  ],
  [
    'TOO_LONG_SENTENCE',
    'He left the old house at last.',
    { tooLongSentence: { enabled: true, maxWords: 5 } },
    { tooLongSentence: { enabled: false, maxWords: 5 } },
  ],
])('%s follows its setting', async (rule, text, on, off) => {
  // The exact comparison also fails if a second rule fires, so a new text in the table must be
  // free of other mistakes.
  expect(await check(text, on)).toEqual([rule]);
  expect(await check(text, off)).toEqual([]);
});

it('does not check the punctuation of chat drafts and notes', async () => {
  const text = 'he left - "why" should I of stayed?';
  // The same text runs on both surfaces, so the empty list for notes comes from the surface. The
  // chat case shows that a grammar rule still works there.
  expect(await check(text, {}, 'default')).toContain('DASH_RULE');
  expect(await check(text, {}, 'notes')).toEqual([]);
  expect(await check('he should of stayed', {}, 'chat')).toEqual(['COULD_OF']);
});

it('skips Ukrainian texts if the language data is missing', async () => {
  const input = { text: 'Старий садд', locale: 'uk' };
  expect(Object.keys((await runTextCheck(input)).words)).toEqual(['садд']);
  // A Ukrainian tool is already kept from the first run. The result is still skipped, because the
  // runner looks for the data before it looks for a kept tool.
  vi.stubEnv('TAMBERLYN_TEXT_CHECK_ASSET_ROOT', 'test/fixtures/nowhere');
  expect(await runTextCheck(input)).toEqual({ words: {}, grammarFindings: [], skipped: true });
  await resetRunnerCaches();
});

it('the engine has all rules that the settings use', () => {
  const known = new Set(englishRules.map(({ id }) => id));
  const named = [
    ...punctuationRuleIds,
    'ENGLISH_WORD_REPEAT_BEGINNING_RULE',
    'COMMA_BEFORE_AND',
    'EN_PLAIN_ENGLISH_REPLACE',
    'TOO_LONG_SENTENCE',
  ];
  // Filtering instead of counting makes a failure list the ids that the engine lacks.
  expect(named.filter((id) => !known.has(id))).toEqual([]);
});
