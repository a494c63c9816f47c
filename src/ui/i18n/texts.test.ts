/*
 * Runs `createTexts` on the real locale files to check plural forms, the way from a missing
 * Ukrainian text to English, a default or the key itself, and a change of language. The two tables
 * share the instances at the top, which keep their language; the last test switches, so it creates
 * its own.
 */
import { expect, test } from 'vitest';
import { createTexts } from './index';

const english = createTexts('en');
const ukrainian = createTexts('uk');

// Ukrainian chooses by the last digits: 21 takes the form of 1, but 11 the form of 5. English uses
// its singular for 1 alone.
test.each([
  [1, '1 слово', '1 Word'],
  [3, '3 слова', '3 Words'],
  [5, '5 слів', '5 Words'],
  [11, '11 слів', '11 Words'],
  [21, '21 слово', '21 Words'],
])('the plural form for %d is right in each language', (smart_count, uk, en) => {
  expect(ukrainian.translate('editor.bubbleMenu.wordCount', { smart_count })).toBe(uk);
  expect(english.translate('editor.bubbleMenu.wordCount', { smart_count })).toBe(en);
});

test.each([
  ['the program words it', 'ra.action.cancel', {}, 'Скасувати'],
  ['a context has no text of its own', 'ra.action.cancel', { context: 'action_command' }, 'Скасувати'],
  ['only the frame has a text', 'ra.sort.ASC', {}, 'ascending'],
  ['the frame counts', 'ra.notification.updated', { smart_count: 2 }, '2 elements updated'],
  [
    'a value holds signs of markup',
    'system.novelQuickSwitcher.updated',
    { context: 'novel', date: 'a<b>' },
    'a<b>',
  ],
  ['nobody has a text', 'chat.nowhere', { _: 'a default' }, 'a default'],
  ['nobody has a text or a default', 'chat.nowhere', {}, 'chat.nowhere'],
])('in Ukrainian, when %s', (_, key, options, text) => {
  // Part of the text is enough, since the sentence around a value such as `a<b>` may be worded
  // differently.
  expect(ukrainian.translate(key, options)).toContain(text);
});

test('a change of the language takes effect at once', async () => {
  const texts = createTexts('en');
  await texts.changeLocale('uk');
  expect(texts.getLocale()).toBe('uk');
  expect(texts.translate('ra.action.cancel')).toBe('Скасувати');
});
