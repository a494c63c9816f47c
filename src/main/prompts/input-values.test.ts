/*
 * Runs resolveInputValues on one `custom_content` input at a time and compares the value stored
 * under its id. The table varies the settings and the given value, covering menus, typed text,
 * defaults and deleted options.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { PromptInput } from '#shared/records/prompts';
import { resolveInputValues } from './input-values';

/**
 * Short ids keep the options apart from the random UUIDs below, which match no option and stand
 * for deleted ones.
 */
const options = [
  { id: 'o1', label: '200 words' },
  { id: 'o2', label: '400 words' },
];
const menu = { allowDropdown: true, options };

test.each([
  ['a chosen option reads as its label', menu, 'o1', '200 words'],
  [
    'several chosen options read as their labels',
    menu,
    ['o1', 'o2', 'half a page'],
    ['200 words', '400 words', 'half a page'],
  ],
  ['typed text stays as it is', menu, 'half a page', 'half a page'],
  ['a deleted option counts as empty', { ...menu, defaultValue: 'o2' }, randomUUID(), '400 words'],
  ['deleted options are left out', menu, ['o1', randomUUID()], ['200 words']],
  ['an option is not read as text when the menu is switched off', {}, randomUUID(), null],
  ['an empty input takes the default', { ...menu, defaultValue: 'o2' }, ' ', '400 words'],
  ['without a menu an option’s id is plain text', { options }, 'o1', 'o1'],
  ['an empty input without a default stays empty', {}, undefined, undefined],
  ['an unticked box is a value and does not take the default', { defaultValue: true }, false, false],
])('%s', (_, settings, given, expected) => {
  const input = { id: 'i', name: 'Length', type: 'custom_content', settings } as PromptInput;
  // An undefined value becomes an empty record, so the input has no entry at all, and `get`
  // returns undefined unless a default fills it.
  expect(resolveInputValues([input], given === undefined ? {} : { i: given }).get('i')).toEqual(expected);
});
