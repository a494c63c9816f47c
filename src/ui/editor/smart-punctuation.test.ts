/*
 * Checks the typography rules along two paths: whole texts go through `applySmartPunctuation`,
 * single keystrokes through `smartPunctuationForTypedChar`. Both take a config that
 * `buildTypographyConfig` derives from the settings and the kind of input. The last test compares
 * this with `smartenText`, which ignores the on/off switches.
 */
import { describe, expect, test } from 'vitest';
import { type ApostrophePolicy, defaultSpellcheckSettings, type QuoteStyle } from '#shared/records/textcheck';
import {
  applySmartPunctuation,
  buildTypographyConfig,
  smartenText,
  smartPunctuationForTypedChar,
} from './smart-punctuation';

const everywhere = { aiGeneratedProse: true, typedInput: true, pastedText: true };

/**
 * Every switch is on, so a mark that stays unchanged in a result is due to the style, the policy
 * or its neighbours.
 */
const settings = (
  quoteStyle: QuoteStyle = 'typographic',
  apostrophePolicy: ApostrophePolicy = 'typographic',
) => ({
  ...defaultSpellcheckSettings(),
  quoteStyle,
  apostrophePolicy,
  autocorrect: { quotes: everywhere, apostrophes: everywhere },
  dashAutocorrect: everywhere,
});

// Quotes are settled before dashes: in `"But--"` the last mark follows a hyphen with no letter
// after it, so it closes. Dashes are replaced from the left, so `---` leaves one hyphen over. An
// open quotation counts only up to the line break, which is why «Так» gets outer marks.
test.each<[QuoteStyle, ApostrophePolicy, string, string]>([
  ['typographic', 'typographic', `"It's -- 'ours'," ("no")`, `“It’s — 'ours',” (“no”)`],
  ['typographic', 'typographic', `he said--"and then"`, `he said—“and then”`],
  ['typographic', 'typographic', `"But--"`, `“But—”`],
  ['typographic', 'typographic', `a---b`, `a—-b`],
  ['typographic', 'typographic', `'tis the dogs'`, `'tis the dogs'`],
  ['german', 'typewriter', `«It‘s» said`, `„It's“ said`],
  ['angular', 'off', `“It‘s”`, `«It‘s»`],
  ['angular', 'off', `"Та "Тінь" — "Лід"", — "ні"`, `«Та „Тінь“ — „Лід“», — «ні»`],
  ['angular', 'off', `«Та „Тінь“.\n"Так"`, `«Та „Тінь“.\n«Так»`],
  ['straight', 'consistent', `“A” „B‟ «C’s»`, `"A" "B" "C’s"`],
])('whole texts: %s quotes and %s apostrophes', (quoteStyle, apostrophePolicy, text, expected) => {
  // Typed input would not do here, because its config never replaces dashes.
  const config = buildTypographyConfig(settings(quoteStyle, apostrophePolicy), 'pastedText');
  expect(applySmartPunctuation(text, config)).toBe(expected);
});

describe('typed characters', () => {
  const config = buildTypographyConfig(settings(), 'typedInput');
  // A result of two characters, such as `’t`, also replaces the apostrophe before the caret.
  test.each<[string, string, string, string | null]>([
    ['', '"', '', '“'],
    ['said ', '"', '', '“'],
    ['(', '"', '', '“'],
    ['word', '"', '', '”'],
    ['end.', '"', '', '”'],
    ['end.', '"', 'n', '“'],
    ['no—', '"', '', '”'],
    ['no—', '"', 'y', '“'],
    ['don', "'", '', '’'],
    ['the ', "'", '', null],
    ["don'", 't', '', '’t'],
    ["'", 't', '', null],
    ['-', '-', '', null],
    ['two', '"a', '', null],
  ])('after %j: %j before %j', (before, typedText, after, expected) => {
    // An empty string gives undefined here, which counts as the start of a text, so a quote opens.
    const surroundings = {
      previousCharacter: before.at(-1),
      previousPreviousCharacter: before.at(-2),
      nextCharacter: after[0],
    };
    expect(smartPunctuationForTypedChar({ typedText, ...surroundings, config })).toBe(expected);
  });
});

// After a dash the earlier text decides: the first quotation is already closed, so a new one
// opens; the second is still open, so it closes.
test.each([
  ['“You came,” she said—', '“'],
  ['“You came—', '”'],
])('a double quote typed after %s becomes %s', (textBefore, expected) => {
  const config = buildTypographyConfig(settings(), 'typedInput');
  const typed = { typedText: '"', previousCharacter: '—', textBefore, config };
  expect(smartPunctuationForTypedChar(typed)).toBe(expected);
});

test('nothing changes while the switches are off, but a suggestion is always smartened', () => {
  const off = { ...defaultSpellcheckSettings(), apostrophePolicy: 'typographic' as const };
  const text = `"It's" -- so`;
  expect(applySmartPunctuation(text, buildTypographyConfig(off, 'pastedText'))).toBe(text);
  expect(smartenText(text, off)).toBe('“It’s” -- so');
  expect(smartenText(text, null)).toBe(text);
});
