/*
 * Checks the rules for the values that a writer enters for a prompt: which value counts when the
 * entry is blank, how it is summed up in one line, and when it may be shown as free text. The last
 * table covers the warning beside a prompt. The tests call pure functions with small inputs built
 * here, so no component is rendered.
 */
import { describe, expect, test } from 'vitest';
import type { PromptInput } from '#shared/records/prompts';
import type { PromptWarningsMode } from '../../kit/frame/UIStateProvider';
import { freeTextOf, resolvePromptInputValue, summarizePromptInputValue } from './input-values';
import { resolvePromptWarning } from './prompt-warning';

/**
 * The fixed id `i` is the key under which the first table passes the entered value.
 */
const input = (type: PromptInput['type'], settings?: unknown) => ({ id: 'i', name: 'Tone', type, settings });
const options = [{ id: 'dark', label: 'Dark' }];
const text = input('custom_content', { allowCustom: true, defaultValue: 'calm' });
/**
 * Allows both free text and options. Its default is the id of an option, not a label, so the tests
 * expect `dark` as the value and `Dark` as the summary.
 */
const choice = input('custom_content', {
  allowCustom: true,
  allowDropdown: true,
  options,
  defaultValue: 'dark',
});

describe('the value of an input', () => {
  // A random UUID plays the id of an option that no longer exists. For a checkbox, `false` is an
  // answer and must not fall back to a default of `true`, while `undefined` does.
  test.each<[string, ReturnType<typeof input>, unknown, unknown]>([
    ['the entered text, unchanged', text, ' wild ', ' wild '],
    ['the default of a blank text', text, '  ', 'calm'],
    ['the default of a choice that was cleared', choice, null, 'dark'],
    ['the default where the chosen option was deleted', choice, crypto.randomUUID(), 'dark'],
    ['nothing, where the default is blank too', input('custom_content', { defaultValue: ' ' }), '', ''],
    ['a checkbox that is checked by default', input('checkbox', { defaultValue: true }), undefined, true],
    ['a checkbox that was unchecked', input('checkbox', { defaultValue: true }), false, false],
    ['a checkbox without a default', input('checkbox', null), undefined, false],
    ['no content', input('content_selection', 'damaged'), undefined, undefined],
  ])('is %s', (_, promptInput, entered, value) => {
    expect(resolvePromptInputValue(promptInput, { i: entered })).toBe(value);
  });
});

// Text keeps its outer spaces, but spaces alone count as empty. With a dropdown, the value is
// looked up among the option ids, so `wild` has no summary there.
test.each<[ReturnType<typeof input>, unknown, string | undefined]>([
  [text, 'wild ', 'wild '],
  [text, ' ', undefined],
  [choice, 'dark', 'Dark'],
  [choice, 'wild', undefined],
  [input('checkbox'), true, 'Tone'],
  [input('checkbox'), false, undefined],
  [input('content_selection'), [{ type: 'act', id: 'a' }], '1 item(s)'],
  [input('content_selection'), [], undefined],
])('%j with %j is summed up as %s', (promptInput, value, summary) => {
  expect(summarizePromptInputValue(promptInput, value)).toBe(summary);
});

test('the id of an option is never shown as text', () => {
  expect(freeTextOf(choice, 'dark')).toBe('');
  expect(freeTextOf(choice, 'wild')).toBe('wild');
});

describe('the warning beside a prompt', () => {
  const moderatedProviderLabel = 'Study';
  // A label of spaces counts as no moderation. The modes `moderated` and `nsfw` each let through
  // one half of the combined warning, so the same prompt gives `moderated` in one and `nsfw` in
  // the other.
  test.each<[PromptWarningsMode, string, boolean, string | null]>([
    ['all', moderatedProviderLabel, true, 'moderated_nsfw'],
    ['all', moderatedProviderLabel, false, 'moderated'],
    ['all', ' ', true, 'nsfw'],
    ['moderated', '', true, null],
    ['moderated', moderatedProviderLabel, true, 'moderated'],
    ['nsfw', moderatedProviderLabel, false, null],
    ['nsfw', moderatedProviderLabel, true, 'nsfw'],
    ['none', moderatedProviderLabel, true, null],
  ])('with "%s", provider "%s" and an explicit prompt (%s): %s', (mode, label, isPromptNsfw, warning) => {
    expect(resolvePromptWarning(mode, { moderatedProviderLabel: label, isPromptNsfw })).toBe(warning);
  });
});
