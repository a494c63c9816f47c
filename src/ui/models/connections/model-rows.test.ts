/*
 * Checks how the list of a connection's models is built and searched, and how labels are worded.
 * Cached models and the writer's settings go through `buildProviderModelRows`, and the resulting
 * rows go on to `filterProviderModels`.
 */
import { expect, test } from 'vitest';
import { describeReasoningOptions, formatModelOptionLabel, parseTimestamp } from './connection-labels';
import { buildProviderModelRows, filterProviderModels, type ProviderModelRow } from './model-rows';

/**
 * The blank name of the second model makes its row fall back to the id.
 */
const models = [
  { id: 'llama-3.1-8b-instruct', name: 'Llama 3.1', traits: {}, capabilities: { tools: true } },
  {
    id: 'gpt-4o-mini',
    name: ' ',
    traits: {},
    capabilities: { reasoning: { allowedOptions: ['low' as const] } },
  },
];
const study = { id: 'study', modelsCache: { fetchedAt: '', chat: models } };
const shown = (rows: ProviderModelRow[]) => rows.map(({ modelId }) => modelId);

test('models with settings stay in the list when the server no longer has them', () => {
  // `zephyr:7b` contains a colon itself, so the id has to be cut off by the length of the prefix
  // `study:`, not by splitting. `attic:other` belongs to another connection and gets no row.
  const rows = buildProviderModelRows(study, {
    availabilityMap: { 'study:zephyr:7b': false, 'study:gpt-4o-mini': true, 'attic:other': true },
    overrideMap: { 'study:mistral': { supportsTools: true } },
  });
  expect(rows).toMatchObject([
    { modelId: 'llama-3.1-8b-instruct', displayName: 'Llama 3.1', isMissing: false, isEnabled: false },
    { modelId: 'gpt-4o-mini', displayName: 'gpt-4o-mini', isMissing: false, isEnabled: true },
    { modelId: 'mistral', isMissing: true, isEnabled: false, hasOverride: true },
    { modelId: 'zephyr:7b', isMissing: true, isEnabled: false, hasOverride: false },
  ]);
});

// Each part of the search must occur inside a single token. `gpt-4o-mini` gives gpt, 4o, 4, o and
// mini, and none of them contains `gpt4`. The ellipsis has neither letters nor digits, so it
// leaves no parts and excludes nothing.
test.each<[string, { reasoningOnly?: boolean; toolsOnly?: boolean }, string[]]>([
  ['llama 8b', {}, ['llama-3.1-8b-instruct']],
  ['INSTRUCT', {}, ['llama-3.1-8b-instruct']],
  ['gpt4', {}, []],
  ['…', {}, ['llama-3.1-8b-instruct', 'gpt-4o-mini']],
  ['', { reasoningOnly: true }, ['gpt-4o-mini']],
  ['', { toolsOnly: true }, ['llama-3.1-8b-instruct']],
])('a search for "%s" with %j finds %j', (searchText, filter, found) => {
  const rows = buildProviderModelRows(study, { availabilityMap: {}, overrideMap: {} });
  const all = { reasoningOnly: false, toolsOnly: false, searchText };
  expect(shown(filterProviderModels(rows, { ...all, ...filter }))).toEqual(found);
});

test('labels leave out unknown and repeated parts', () => {
  expect(formatModelOptionLabel({ id: 'a', name: ' A ' })).toBe('A (a)');
  expect(formatModelOptionLabel({ id: 'a', name: 'a ' })).toBe('a');
  // The default comes first, and the others keep their order.
  expect(
    describeReasoningOptions({ allowedOptions: ['low', 'medium', 'high'], defaultOption: 'medium' }),
  ).toBe('medium/low/high');
  expect(describeReasoningOptions(true)).toBeNull();
  expect(parseTimestamp('yesterday')).toBeNull();
});
