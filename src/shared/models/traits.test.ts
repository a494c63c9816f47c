/*
 * Checks how the traits of a model are derived from its name and other sources, how two sets of
 * traits merge, and which reasoning effort results. The cases call pure functions and compare
 * plain objects, so their order does not matter.
 */
import { describe, expect, test } from 'vitest';
import type { ModelCapabilities, ModelTraits, ReasoningCapability, ReasoningEffort } from '../records/models';
import { chooseReasoningEffort, resolveReasoningOptions } from './reasoning';
import { isEmptyModelTraits, mergeModelTraits, resolveModelTraits } from './traits';

const gptOss = { family: 'gpt-oss', supportsReasoningEffort: true };

// The size must follow 'gpt-oss-' directly, so 'gpt-oss:20b' gives nothing, and only the start of
// the name or a slash may come before it, which rules out 'my-gpt-oss-20b'. The Phi pattern
// matches anywhere, once the name is trimmed and in lower case.
test.each<[string, ModelTraits]>([
  ['gpt-oss-20b', gptOss],
  ['openai/gpt-oss-120b', gptOss],
  ['gpt-oss-20b-mlx', gptOss],
  ['gpt-oss:20b', {}],
  ['my-gpt-oss-20b', {}],
  [' Phi-4-Reasoning-plus ', { family: 'phi-4-reasoning', reasoningWrapper: 'think-tag' }],
])('the name %s gives the traits %j', (name, traits) => {
  expect(resolveModelTraits({ candidates: ['', name] })).toEqual(traits);
});

test('the writer’s overrides come first, then those of a run, the server and the name', () => {
  const sources = { candidates: ['gpt-oss-20b'], capabilities: { reasoning: false, tools: true } };
  expect(resolveModelTraits(sources)).toEqual({
    ...gptOss,
    supportsReasoningEffort: false,
    supportsTools: true,
  });
  const running = { ...sources, runtimeTraits: { supportsReasoningEffort: true, supportsTools: false } };
  // Only the fields named here are compared; the family from the name is still present.
  expect(resolveModelTraits(running)).toMatchObject({ supportsReasoningEffort: true, supportsTools: false });
  const overridden = { ...running, userOverrides: { supportsReasoningEffort: false } };
  expect(resolveModelTraits(overridden)).toMatchObject({ supportsReasoningEffort: false, family: 'gpt-oss' });
});

test('merging keeps missing fields of the patch and clears those that are null', () => {
  const base = { family: 'a', reasoningTag: { start: '<', end: '>' }, extra: { one: 1, two: 2 } };
  // An undefined field must be filtered out before the spread, or it would overwrite 'a'.
  expect(mergeModelTraits(base, { family: undefined, extra: { two: 3 } })).toEqual({
    ...base,
    extra: { one: 1, two: 3 },
  });
  // A cleared field stays as null, while a cleared `extra` disappears from the result.
  expect(mergeModelTraits(base, { reasoningTag: null, extra: null })).toEqual({
    family: 'a',
    reasoningTag: null,
  });
});

// Null counts as content, because it clears a field in a merge; only undefined counts as absent.
test.each<[boolean, ModelTraits | null]>([
  [true, null],
  [true, { extra: {}, family: undefined }],
  [true, { extra: null }],
  [false, { reasoningTag: null }],
  [false, { extra: { one: 1 } }],
])('empty: %s for %j', (isEmpty, traits) => {
  expect(isEmptyModelTraits(traits)).toBe(isEmpty);
});

describe('reasoning effort', () => {
  const onOff: ReasoningCapability = { allowedOptions: ['off', 'on'], defaultOption: 'on' };

  // Undefined in the last column means that the function returned null, so there is no choice to
  // offer.
  test.each<[ModelCapabilities, ModelTraits, ReasoningEffort[] | undefined]>([
    [{ reasoning: onOff }, {}, ['off', 'on']],
    [{ reasoning: onOff }, { supportsReasoningEffort: false }, undefined],
    [{}, { supportsReasoningEffort: true }, ['low', 'medium', 'high']],
    [{}, {}, undefined],
  ])('a model with %j and %j offers %j', (capabilities, traits, options) => {
    expect(resolveReasoningOptions({ capabilities, traits })?.allowedOptions).toEqual(options);
  });

  // An effort outside the allowed options is passed over, even a default: 'on' is not in the list
  // of the fourth row, so its first option 'low' is taken.
  test.each<[ReasoningCapability | null, ReasoningEffort | null, ReasoningEffort | null]>([
    [onOff, 'off', 'off'],
    [onOff, 'high', 'on'],
    [{ allowedOptions: ['low', 'high'] }, 'medium', 'low'],
    [{ allowedOptions: ['low', 'high'], defaultOption: 'on' }, null, 'low'],
    [null, 'high', null],
  ])('%j with the wish %s gives %s', (capability, requested, effort) => {
    expect(chooseReasoningEffort(capability, requested)).toBe(effort);
  });
});
