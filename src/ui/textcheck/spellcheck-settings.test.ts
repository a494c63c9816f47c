/*
 * Tests how stored locales are resolved, how rules lead to their settings, and how languages and
 * messages about their files are worded.
 */
import { expect, test } from 'vitest';
import { createTexts } from '../i18n';
import { localizeLanguageChoice } from '../novels/language-choices';
import { formatLanguageFileMessage } from './language-data/language-files';
import { resolveNovelSpellcheckSettings, spellcheckSettingsPath } from './spellcheck-settings';

// Each row is spread into two arguments. Locales that are not offered fall away, and the default
// steps in if that leaves none. A list stored empty stays empty, unlike a missing one.
test.each([
  [['fr', 'es'], ['en-US']],
  [[], []],
  [
    ['en-GB', 'uk-UA'],
    ['en-GB', 'uk-UA'],
  ],
  [undefined, ['en-US']],
])('a novel stored with the locales %j is checked in %j', (locales, checked) => {
  expect(resolveNovelSpellcheckSettings({ locales }).locales).toEqual(checked);
});

// Rule ids are trimmed and upper-cased before the lookup, so ' comma_before_and ' matches
// COMMA_BEFORE_AND. An unknown rule or null leads to the page without a focus.
test.each([
  [' comma_before_and ', '?focusRule=comma-before-and'],
  ['TOO_LONG_SENTENCE', '?focusRule=too-long-sentence'],
  ['EN_QUOTES', ''],
  [null, ''],
])('the setting of the rule %j is found at %j', (ruleId, place) => {
  expect(spellcheckSettingsPath('N', ruleId)).toBe(`/novels/N/settings/spellcheck${place}`);
});

test('known languages have their translated names, others the name that the writer gave them', () => {
  const { translate } = createTexts('uk');
  expect(localizeLanguageChoice({ id: 'uk-UA', name: 'Ukrainian' }, translate).name).toBe('Українська');
  expect(localizeLanguageChoice({ id: '7f3a', name: 'Old Norse' }, translate).name).toBe('Old Norse');
  expect(localizeLanguageChoice({ id: 'es', name: 'Castilian' }, translate).name).toBe('Castilian');
});

// An empty message gives the fallback, and a sentence that is no text key comes back as it is. For
// a key, the code 'uk' puts the name of Ukrainian into the text.
test.each([
  ['', 'nothing known'],
  ['The disk is full.', 'The disk is full.'],
  [
    'system.settings.languageFiles.ngrams.state.notInstalled',
    'The n-gram dataset for Ukrainian is not installed.',
  ],
])('the message %j reads %j', (message, text) => {
  expect(formatLanguageFileMessage(createTexts('en').translate, message, 'uk', 'nothing known')).toBe(text);
});
