/*
 * Checks which models are offered, which one a request runs on, and when a stored choice still
 * counts. The helpers build plain connections whose ids double as names, so that expected keys
 * such as `study:a` can be read off directly. Most cases pass connections and availability
 * switches to the functions of the model options and compare the keys or labels that come back.
 */
import { describe, expect, test } from 'vitest';
import { defaultModelOf } from '#shared/models/settings';
import type { ProviderConnection } from '#shared/records/models';
import {
  buildModelOptions,
  connectionsFingerprint,
  defaultModelOption,
  firstUsableModel,
  isModelUsable,
  type ModelChoice,
  resolveModelOption,
} from './model-options';

type Model = NonNullable<ProviderConnection['modelsCache']>['chat'][number];

const model = (id: string, more: Partial<Model> = {}): Model => ({ id, name: '', traits: {}, ...more });

/**
 * The defaults describe an enabled connection without cached models or a default model, so each
 * test states just what matters to it.
 */
const connection = (id: string, more: Partial<ProviderConnection> = {}): ProviderConnection => ({
  id,
  providerKey: 'ollama',
  name: id,
  position: 0,
  enabled: true,
  enableStreaming: true,
  moderated: false,
  settings: {},
  hasApiKey: false,
  lastStatus: 'connected',
  lastTestedAt: null,
  createdAt: '',
  updatedAt: '',
  ...more,
});

const withModels = (...chat: Model[]) => ({ modelsCache: { fetchedAt: '', chat } });

describe('the models to choose from', () => {
  const keysOf = (connections: ProviderConnection[], availabilityMap: Record<string, boolean> = {}) =>
    buildModelOptions({ connections, availabilityMap }).options.map(({ key }) => key);

  test('are the enabled ones of each connection, and always its default model', () => {
    const study = connection('study', {
      ...withModels(model('a'), model('b'), model('c')),
      settings: { model: 'c' },
    });
    // This default model is not in the cached list. It is still offered, after the listed ones.
    const attic = connection('attic', { ...withModels(model('a')), settings: { model: 'unlisted' } });
    const off = connection('off', { ...withModels(model('a')), enabled: false });
    // `study:c` is switched off but stays as the default model, `study:b` has no entry and counts
    // as off, and `off:a` is ignored because its connection is disabled.
    const switches = { 'study:a': true, 'study:c': false, 'attic:a': true, 'off:a': true };
    expect(keysOf([study, attic, off], switches)).toEqual([
      'study:a',
      'study:c',
      'attic:a',
      'attic:unlisted',
    ]);
  });

  test('contain no duplicates and no models without an id', () => {
    // Switches are looked up by the id as listed, blanks included, so all three models pass that
    // step. Trimming then turns ` a ` into a second `study:a`, which is dropped, and the blank id
    // into an empty one, which is skipped.
    const study = connection('study', withModels(model('a'), model(' a '), model(' ')));
    expect(keysOf([study], { 'study:a': true, 'study: a ': true, 'study: ': true })).toEqual(['study:a']);
  });

  test('include their traits, corrected by the writer', () => {
    const beta = model('beta', { name: 'Beta', capabilities: { tools: true, reasoning: true } });
    // The connection has no name, so the name of its provider takes its place.
    const { options } = buildModelOptions({
      connections: [connection('study', { name: '', ...withModels(beta), lastStatus: 'error' })],
      availabilityMap: { 'study:beta': true },
      overrideMap: { 'study:beta': { supportsTools: false } },
    });
    expect(options).toMatchObject([
      { modelName: 'Beta', connectionName: 'Ollama', providerName: 'Ollama', providerHasError: true },
    ]);
    // The writer's correction outweighs the capability that the server reports.
    expect(options[0]!.traits.supportsTools).toBe(false);
    // A plain `true` for reasoning stands for all three levels.
    expect(options[0]!.reasoningControl?.allowedOptions).toEqual(['low', 'medium', 'high']);
  });
});

// For `openai` the setting `defaultModel` counts and `model` is ignored. A chosen model stays the
// default even if the cached list lacks it, but `gpt-4o-mini`, which also fills in for an empty
// setting, is given up when a list exists without it.
test.each<[Partial<ProviderConnection>, string | null]>([
  [{ settings: { model: ' llama ' } }, 'llama'],
  [{ settings: { model: ' ' } }, null],
  [{ providerKey: 'openai', settings: { defaultModel: '', model: 'mine' } }, 'gpt-4o-mini'],
  [{ providerKey: 'openai', settings: { defaultModel: 'chosen' } }, 'chosen'],
  [{ providerKey: 'openai', settings: { defaultModel: 'chosen' }, ...withModels(model('a')) }, 'chosen'],
  [{ providerKey: 'openai', settings: { defaultModel: 'gpt-4o-mini' }, ...withModels(model('a')) }, null],
])('the default model of %j is %s', (more, modelId) => {
  expect(defaultModelOf(connection('study', more))).toBe(modelId);
});

describe('the model that a request runs on', () => {
  const study = connection('study', { ...withModels(model('a', { name: 'A' })), settings: { model: 'b' } });
  const attic = connection('attic', withModels(model('a')));
  // The options are `attic:a`, `study:a` and `study:b`, in this order. The last is there as the
  // default model of its connection, without a switch.
  const modelOptions = buildModelOptions({
    connections: [attic, study],
    availabilityMap: { 'attic:a': true, 'study:a': true },
  }).options;
  const nothing: ModelChoice = {
    preferredModel: null,
    promptDefaultOption: null,
    modelOptions,
    activeConnection: null,
  };
  // Belongs to no known connection and has no names, so its label can only be the connection id.
  const ofPrompt = {
    ...modelOptions[0]!,
    connectionId: 'gone',
    modelId: 'x',
    connectionName: '',
    providerName: '',
  };
  const active = { activeConnection: study };
  const preferredModel = { connectionId: 'study', modelId: 'a' };

  // Each row takes away the source that won in the row before, so the table shows the order of
  // precedence from top to bottom.
  test.each<[string, Partial<ModelChoice>, string, string]>([
    [
      'the writer’s choice',
      { ...active, preferredModel, promptDefaultOption: ofPrompt },
      'study:a',
      'study (Ollama)',
    ],
    ['the prompt’s own', { ...active, promptDefaultOption: ofPrompt }, 'gone:x', 'gone'],
    ['the connection’s default', active, 'study:b', 'study (Ollama)'],
    ['the connection’s first', { activeConnection: { ...study, settings: {} } }, 'study:a', 'study (Ollama)'],
    ['the first of all', {}, 'attic:a', 'attic (Ollama)'],
  ])('is %s', (_, choice, key, provider) => {
    const { modelConfig, providerLabel } = resolveModelOption({ ...nothing, ...choice });
    expect(`${modelConfig?.connectionId}:${modelConfig?.modelId}`).toBe(key);
    expect(providerLabel).toBe(provider);
  });

  test('is the preferred one even when only others are offered, with the name from its connection', () => {
    // The preferred model is not replaced by another option. With no option found for it, the
    // labels come from the active connection and its cached models.
    const others = modelOptions.filter(({ key }) => key !== 'study:a');
    const choice = { ...nothing, modelOptions: others, preferredModel, activeConnection: study };
    expect(resolveModelOption(choice)).toMatchObject({
      modelConfig: preferredModel,
      providerLabel: 'study (Ollama)',
      modelLabel: 'A',
    });
    // Without a connection to look names up in, the bare ids serve as labels.
    expect(resolveModelOption({ ...choice, activeConnection: null })).toMatchObject({
      providerLabel: 'study',
      modelLabel: 'a',
    });
  });
});

describe('a stored choice', () => {
  const connections = [
    connection('off', { enabled: false, settings: { model: 'd' } }),
    connection('study', { ...withModels(model('a'), model('b')) }),
    connection('attic', { settings: { model: 'd' } }),
  ];
  const rows = [{ providerId: 'study', modelId: 'b', enabled: true }];

  // `d` needs no switch on `attic` because it is the default model there. The same default on
  // `off` does not help, since a disabled connection rules out all its models.
  test.each([
    ['study', 'b', true],
    ['study', 'a', false],
    ['attic', 'd', true],
    ['off', 'd', false],
    ['gone', 'b', false],
  ])('of %s and %s can be run: %s', (connectionId, modelId, isUsable) => {
    const choice = { connectionId, modelId };
    expect(isModelUsable(choice, { connections, availability: rows })).toBe(isUsable);
    // Availability may be given as stored rows or as a map by key, and both must lead to the same
    // answer.
    expect(isModelUsable(choice, { connections, availability: { 'study:b': true } })).toBe(isUsable);
  });

  test('is replaced by the first usable model', () => {
    // `off` comes first and has a default model, but it is passed over because it is disabled.
    expect(firstUsableModel({ connections, availability: rows })).toEqual({
      connectionId: 'study',
      modelId: 'b',
    });
    // With no switches `study` has nothing to run, so the search moves on to the default model of
    // `attic`.
    expect(firstUsableModel({ connections, availability: [] })).toEqual({
      connectionId: 'attic',
      modelId: 'd',
    });
    expect(firstUsableModel({ connections: [], availability: [] })).toBeNull();
  });
});

test('the default is the first connection that is set up, even if its enabled model is no longer listed', () => {
  // An `openai` connection without a key lacks a required setting, so it is left out although its
  // model is switched on.
  const keyless = connection('keyless', { providerKey: 'openai', ...withModels(model('a')) });
  const study = connection('study', withModels(model('a'), model('b')));
  // No options are passed in, so the result is always built from the ids.
  const byDefault = (switches: Record<string, boolean>) =>
    defaultModelOption([keyless, study], switches, [])?.key;
  expect(byDefault({ 'keyless:a': true, 'study:a': false, 'study:b': true })).toBe('study:b');
  // The id is read from the switches, not from the cached models, so a model that is missing there
  // is still found.
  expect(byDefault({ 'study:gone': true })).toBe('study:gone');
  expect(byDefault({})).toBeUndefined();
});

test('the fingerprint depends on context lengths, not on the order of the models', () => {
  const of = (...chat: Model[]) => connectionsFingerprint([connection('study', withModels(...chat))]);
  // The models are sorted by id before they are joined, so a server that lists them in another
  // order causes no change.
  expect(of(model('a'), model('b'))).toBe(of(model('b'), model('a')));
  // The two texts differ in the part for the model: `a:4096:` against `a:8192:`.
  expect(of(model('a', { runtimeContextLength: 4096 }))).not.toBe(
    of(model('a', { runtimeContextLength: 8192 })),
  );
});
