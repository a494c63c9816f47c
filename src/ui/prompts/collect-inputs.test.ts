/*
 * Checks which inputs a prompt asks for once the components that it includes are counted in, and
 * which values those inputs start with. The sample prompts include each other in a circle and
 * share an input id, so the tests cover endless recursion and duplicates along with the lookup of
 * components.
 */
import { expect, test } from 'vitest';
import type { Prompt, PromptInput } from '#shared/records/prompts';
import { collectPromptInputs, defaultPromptInputValues } from './collect-inputs';

const input = (id: string, type: PromptInput['type'], settings: object = {}) =>
  ({ id, name: id, type, settings }) as PromptInput;

/**
 * Writes the includes into the message text, as in `{include("Tone")}`, because that is where the
 * collector has to find them.
 */
function prompt(name: string, includes: string[], inputs: PromptInput[], type: Prompt['type'] = 'component') {
  const content = includes.map((included) => `{include("${included}")}`).join(' ');
  return {
    id: `id of ${name}`,
    name,
    type,
    inputs,
    messages: [{ content }],
    libraryPromptId: null,
    createdAt: '2026-01-01',
  } as unknown as Prompt;
}

const option = { allowDropdown: true, options: [{ id: 'warm', label: 'Warm' }] };
/**
 * Includes `Tone` twice and `nowhere`, which matches no prompt and must be passed over.
 */
const prose = prompt(
  'Prose',
  ['Tone', 'rules', 'nowhere', 'Tone'],
  [input('length', 'custom_content', { allowCustom: true })],
  'scene_beat_completion',
);
/**
 * Its checkbox `length` has the same id as the text input of `Prose`. The input of the including
 * prompt wins, which is why the default expected below is an empty text and not `false`.
 */
const tone = prompt(
  'Tone',
  ['Rules of the House'],
  [input('tone', 'custom_content', option), input('length', 'checkbox')],
);
const rules = {
  ...prompt(
    'Rules of the House',
    ['Tone'],
    [input('extras', 'content_selection'), input('loud', 'checkbox')],
  ),
  libraryPromptId: 'prompt_lib_rules',
};

test('the inputs of included components are collected once each, even if components include each other', () => {
  const ids = collectPromptInputs(prose, [prose, tone, rules]).map(({ id }) => id);
  expect(ids).toEqual(['length', 'tone', 'extras', 'loud']);
  expect(collectPromptInputs(null, [tone])).toEqual([]);
});

test('of two copies of a library component the oldest is included, even if another component has its name', () => {
  // Differs from `rules` in its later creation date and its inputs. It stands first in the list
  // and the oldest copy last, so the date must decide and not the position.
  const copy = {
    ...rules,
    id: 'copy',
    name: 'A copy',
    inputs: [input('new', 'checkbox')],
    createdAt: '2026-02-01',
  };
  const namesake = prompt('rules', [], [input('other', 'checkbox')]);
  const ids = collectPromptInputs(prose, [copy, namesake, rules]).map(({ id }) => id);
  expect(ids).toEqual(['length', 'extras', 'loud']);
});

test('inputs that the writer was not asked for get their first option or an empty value', () => {
  // Without options, a dropdown that also allows free text starts with an empty text, and an input
  // that allows neither starts with null.
  const unsure = prompt(
    'Unsure',
    [],
    [
      input('nothing', 'custom_content'),
      input('no options', 'custom_content', { allowDropdown: true, options: [], allowCustom: true }),
    ],
  );
  expect(defaultPromptInputValues(prose, [tone, rules])).toEqual({
    length: '',
    tone: 'warm',
    extras: [],
    loud: false,
  });
  expect(defaultPromptInputValues(unsure)).toEqual({ nothing: null, 'no options': '' });
});
