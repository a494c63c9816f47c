/*
 * Checks how a default value is cut down to what an input accepts. The table runs `allowedDefault`
 * on settings alone, with one or several choices allowed; the other tests run `withAllowedDefault`
 * on a whole input, where the type matters too.
 */
import { expect, test } from 'vitest';
import type { PromptInput } from '#shared/records/prompts';
import type { CustomContentSettings } from '../input-settings';
import { allowedDefault, withAllowedDefault } from './default-value';

const options = [
  { id: 'dry', label: 'Dry' },
  { id: 'warm', label: 'Warm' },
];
/**
 * Accepts typed text but offers no dropdown, so its options do not count. `choice` is the reverse
 * and drops any text that is not an option id.
 */
const text = { allowCustom: true, options };
const choice = { allowDropdown: true, options };

test.each<[string, CustomContentSettings, boolean, CustomContentSettings['defaultValue']]>([
  ['a text stays as it is typed', { ...text, defaultValue: 'around 300 ' }, false, 'around 300 '],
  ['a blank text is none', { ...text, defaultValue: '  ' }, false, null],
  ['a text is no option', { ...choice, defaultValue: 'around 300' }, false, null],
  ['an option is one', { ...choice, defaultValue: 'dry' }, false, 'dry'],
  ['one of several options', { ...choice, defaultValue: 'dry' }, true, ['dry']],
  ['an option that is gone', { ...choice, defaultValue: ['gone', 'warm'] }, true, ['warm']],
  ['several where one is asked for', { ...choice, defaultValue: ['gone', 'warm', 'dry'] }, false, 'warm'],
  ['options that are all gone', { ...choice, defaultValue: ['gone'] }, true, null],
  ['nothing can be entered', { options, defaultValue: 'dry' }, false, null],
])('the default is limited to what the input accepts: %s', (_, settings, allowMultiple, expected) => {
  // For `['gone', 'warm', 'dry']` with a single choice, the filter leaves `['warm', 'dry']` and
  // the first of these, `'warm'`, is the result.
  expect(allowedDefault(settings, allowMultiple)).toEqual(expected);
});

test('an input with a valid default is returned unchanged', () => {
  const input = {
    type: 'custom_content',
    allowMultiple: false,
    settings: { ...choice, defaultValue: 'dry' },
  };
  // `toBe` asks for the same object, so an equal copy would fail.
  expect(withAllowedDefault(input as PromptInput)).toBe(input);
  const checkbox = { ...input, type: 'checkbox', settings: { defaultValue: true } };
  expect(withAllowedDefault(checkbox as PromptInput)).toBe(checkbox);
});

test('a checkbox is not ticked by the default text that it had as a text input', () => {
  // `'dry'` is not `true`, so the default becomes null, while the unrelated placeholder is kept.
  const input = { type: 'checkbox', settings: { placeholder: 'mild', defaultValue: 'dry' } } as PromptInput;
  expect(withAllowedDefault(input).settings).toEqual({ placeholder: 'mild', defaultValue: null });
});
