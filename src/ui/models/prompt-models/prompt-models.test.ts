/*
 * Tests the parsing of typed numbers, the default for a new entry and the naming of entries as
 * plain functions, without rendering a component.
 */
import { expect, test } from 'vitest';
import { defaultModelChoice, withModel } from './prompt-model';
import { generationSettingFields, parseSetting, samplingParameterFields } from './setting-fields';

// Shows that 3.7 is rounded in a whole number, and that 12 stays where a field has no maximum.
// Blank text gives null but a word gives undefined, which `toBe` tells apart.
test.each<[string, string, number | null | undefined]>([
  ['minP', '1.5', 1],
  ['minP', ' 0.25 ', 0.25],
  ['topK', '3.7', 4],
  ['topK', '-2', 0],
  ['repetitionPenalty', '12', 12],
  ['presencePenalty', '-3', -2],
  ['maxTokens', '0', 1],
  ['temperature', ' ', null],
  ['temperature', 'warm', undefined],
])('%s typed as "%s" is %s', (key, text, number) => {
  const field = [...generationSettingFields, ...samplingParameterFields].find((one) => one.key === key)!;
  expect(parseSetting(field, text)).toBe(number);
});

/**
 * Has only the fields that the tested functions read, hence the cast.
 */
const connection = (id: string, ...ids: string[]) =>
  ({ id, modelsCache: { fetchedAt: '', chat: ids.map((id) => ({ id, name: '', traits: {} })) } }) as never;

test('the first model of a prompt is from a connection with enabled models', () => {
  const connections = [connection('study', 'a'), connection('attic', 'b', 'c')];
  // The key joins connection and model. Only c is enabled, so both the first connection and model
  // b are passed over.
  expect(defaultModelChoice(connections, { 'attic:c': true })).toEqual({
    connectionId: 'attic',
    modelId: 'c',
  });
  expect(defaultModelChoice(connections, {})).toEqual({ connectionId: 'study', modelId: null });
  expect(defaultModelChoice([], {})).toBeNull();
});

test('an entry takes the name of its model only if it has no name', () => {
  const draft = { name: ' ', connectionId: 'study', modelId: null, settings: {} };
  expect(withModel(draft, { id: 'a', name: 'Alpha ' })).toMatchObject({ name: 'Alpha', modelId: 'a' });
  expect(withModel({ ...draft, name: 'Draft' }, { id: 'a', name: 'Alpha' })).toMatchObject({ name: 'Draft' });
  // Without a model, even a blank name is kept unchanged, and the old model id is cleared.
  expect(withModel({ ...draft, modelId: 'a' })).toMatchObject({ name: ' ', modelId: null });
});
