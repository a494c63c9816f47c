import { expect, test } from 'vitest';
import type { PromptInput } from '#shared/records/prompts';
import { resolveInputValues } from './input-values';

const options = [
  { id: 'o1', label: '200 words' },
  { id: 'o2', label: '400 words' },
];
const menu = { allowDropdown: true, options };

test.each([
  ['a chosen option reads as its label', menu, 'o1', '200 words'],
  ['so do several', menu, ['o1', 'o2', 'half a page'], ['200 words', '400 words', 'half a page']],
  ['own words stay', menu, 'half a page', 'half a page'],
  ['nothing chosen takes the default', { ...menu, defaultValue: 'o2' }, ' ', '400 words'],
  ['without a menu an id is a word like any other', { options }, 'o1', 'o1'],
  ['nothing stays nothing', {}, undefined, undefined],
  ['a box that is not ticked is an answer', { defaultValue: true }, false, false],
])('%s', (_, settings, given, expected) => {
  const input = { id: 'i', name: 'Length', type: 'custom_content', settings } as PromptInput;
  expect(resolveInputValues([input], given === undefined ? {} : { i: given }).get('i')).toEqual(expected);
});
