import { inspect } from 'node:util';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { LlmUserFacingError } from '#shared/errors';
import type { LlmMessage, ToolChunk } from '#shared/records/generation';
import { PROVIDER_KEYS, type ProviderKey, type ReasoningEffort } from '#shared/records/models';
import { createTestDatabase } from '../../../test/support/database';
import { type Setting, startModels } from '../../../test/support/models';
import { logger } from '../storage/logging';
import { testConnection } from './connecting/test-connection';
import { LlmProvidersModel } from './connections';
import type { CompletionOpts, GenerateOptions, LlmService, ToolProvider } from './generation';
import { createLlmService } from './service';
import { ModelAvailabilityModel, ModelOverridesModel } from './stored-models';

let models: Awaited<ReturnType<typeof startModels>>;
beforeAll(async () => {
  models = await startModels();
});
afterAll(() => models.stop());

const usual = () => ({ ...models.setting });
let before: ReturnType<typeof usual>;
let connections: LlmProvidersModel;
let availability: ModelAvailabilityModel;
let llm: LlmService;

/** Forgets what only the memory of the program holds. */
let restart: () => void;

beforeEach(() => {
  const { db } = createTestDatabase();
  const plain = { seal: async (text: string) => text, open: async (text: string) => text };
  connections = new LlmProvidersModel(db, plain);
  availability = new ModelAvailabilityModel(db);
  restart = () => {
    llm = createLlmService(connections, new ModelOverridesModel(db), availability);
  };
  restart();
  before ??= usual();
  Object.assign(models.setting, before);
  models.requests.length = 0;
});

/** No run may leave a request open, however it ends. */
afterEach(() => expect.poll(() => models.answering.size).toBe(0));

const question: LlmMessage[] = [
  { role: 'system', content: 'Be brief.' },
  { role: 'user', content: 'Who goes there?' },
];

/** All events of a run in order, with consecutive pieces of text joined. */
async function run(opts?: CompletionOpts, options?: GenerateOptions, messages = question) {
  const events: [string, unknown][] = [];
  const add = (kind: string) => (value: unknown) => {
    const last = events.at(-1);
    if (last?.[0] === kind && typeof value === 'string') last[1] += value;
    else events.push([kind, value]);
  };
  let error: LlmUserFacingError | undefined;
  let usage = {};
  let answer = '';
  await llm.generate(
    messages,
    {
      onData: (piece) => {
        answer += piece.text;
        add('data')(piece.text);
      },
      onReasoning: ({ text, wasAnswer }) => {
        if (wasAnswer) answer = answer.slice(0, -text.length);
        add('reasoning')(text);
      },
      onThinking: add('thinking'),
      onTool: (event) => add('tool')(event),
      onUsage: (news) => {
        usage = news;
      },
      onComplete: () => add('complete')(true),
      onError: (failure) => {
        error = failure as LlmUserFacingError;
      },
    },
    null,
    opts,
    options,
  );
  return { events, error, usage, answer };
}

const services = PROVIDER_KEYS;
const bothWays = services.flatMap((service) => [
  { service, isStreaming: true },
  { service, isStreaming: false },
]);

test.each(bothWays)(
  '$service reports reasoning, then the answer; streaming: $isStreaming',
  async ({ service, isStreaming }) => {
    await connections.create(models.connection(service));
    models.setting.play = ({ messages }) => ({
      reasoning: 'A question. Quite short.',
      text: messages.map(({ role, content }) => `${role}: ${content}`).join('\n'),
    });
    const { events, error, usage } = await run({}, { forceNonStreaming: !isStreaming });
    expect(error).toBeUndefined();
    expect(events).toEqual([
      ['thinking', true],
      ['reasoning', 'A question. Quite short.'],
      ['thinking', false],
      ['data', 'system: Be brief.\nuser: Who goes there?'],
      ['complete', true],
    ]);
    expect(usage).toMatchObject({ promptTokens: expect.any(Number), predictedTokens: expect.any(Number) });
    await expect.poll(() => connections.list()[0]?.lastStatus).toBe('connected');
  },
);

test.each(services)(
  '%s gets the writer and the model in turn, whatever the order of a prompt',
  async (service) => {
    await connections.create(models.connection(service));
    models.setting.play = ({ messages }) => ({
      text: messages.map(({ role, content }) => `${role}: ${content}`).join('|'),
    });
    const sent = async (...order: [LlmMessage['role'], string][]) => {
      const messages = order.map(([role, content]) => ({ role, content }));
      return (await run({}, {}, messages)).events[0]?.[1];
    };
    expect(
      await sent(
        ['user', 'One.'],
        ['assistant', ' '],
        ['user', 'Two.'],
        ['system', 'Be brief.'],
        ['assistant', 'Three.'],
        ['system', 'Be kind.'],
        ['user', 'Four.'],
      ),
    ).toBe('system: Be brief.\nBe kind.|user: One.\n\nTwo.|assistant: Three.|user: Four.');
    expect(await sent(['system', 'Be Ann.'], ['assistant', 'Hello.'], ['user', 'Who?'])).toBe(
      'user: Be Ann.|assistant: Hello.|user: Who?',
    );
    expect(await sent(['user', 'Write.'], ['assistant', 'It was'])).toBe(
      'user: Write.|assistant: It was|user: Continue.',
    );
    expect(await sent(['system', 'Write.'])).toBe('user: Write.');
    expect(await sent(['user', ' '])).toBe('user: Continue.');
  },
);

test.each(services)(
  'a model of %s that knows no system role gets the instructions otherwise',
  async (service) => {
    const { id } = await connections.create(models.connection(service));
    await testConnection(connections, id);
    models.setting.hasSystemRole = false;
    models.setting.play = ({ messages }) => ({ text: messages.map(({ content }) => content).join('|') });
    const answer = [
      ['data', 'Be brief.\n\nWho goes there?'],
      ['complete', true],
    ];
    expect((await run()).events).toEqual(answer);
    expect(connections.getById(id)?.modelsCache?.chat[0]?.traits?.extra).toEqual({ refusesSystemRole: true });
    models.requests.length = 0;
    expect((await run()).events).toEqual(answer);
    const questions = models.requests.filter(({ body }) => JSON.stringify(body).includes('Who goes'));
    expect(questions).toHaveLength(service === 'lmstudio' ? 0 : 1);
  },
);

const schema = {
  type: 'object',
  properties: { name: { type: 'string' }, note: { type: 'string' } },
  required: ['name'],
};
const toolbox = (execute: ToolProvider['execute']): GenerateOptions => ({
  plugins: [
    {
      getTools: () => [
        { type: 'function', function: { name: 'ask', description: 'Ask', parameters: schema } },
      ],
      execute,
    },
  ],
});

test.each(bothWays)(
  '$service calls tools in two turns before it answers; streaming: $isStreaming',
  async ({ service, isStreaming }) => {
    await connections.create(models.connection(service));
    models.setting.play = ({ messages, tools }) => {
      const answers = messages.filter(({ role }) => role === 'tool').length;
      if (answers === 0)
        return { calls: ['Ann', 'Bo'].map((name) => ({ name: 'ask', arguments: { name } })) };
      if (answers === 2)
        return { text: 'Hm. ', calls: [{ name: 'ask', arguments: { name: 'Cy', note: 'last' } }] };
      return { text: `${tools}: ${messages.at(-1)?.content}; ${messages[0]!.content}` };
    };
    const toolCalls: unknown[] = [];
    const options = toolbox(async (_, { tool, parameters }) => {
      toolCalls.push([tool, parameters]);
      const { name } = parameters as { name: string };
      if (name === 'Bo') throw new Error('Bo is out.');
      return { said: name };
    });
    const { events, error } = await run({}, { ...options, forceNonStreaming: !isStreaming });
    expect(error).toBeUndefined();
    expect(toolCalls).toEqual([
      ['ask', { name: 'Ann' }],
      ['ask', { name: 'Bo' }],
      ['ask', { name: 'Cy', note: 'last' }],
    ]);
    const toolEvents = events.flatMap(([kind, event]) => (kind === 'tool' ? [event as ToolChunk] : []));
    const completed = toolEvents.filter((event) => event.type === 'tool' && event.done);
    expect(completed).toMatchObject([
      { state: 'completed', name: 'ask', call: { params: { name: 'Ann' }, result: { said: 'Ann' } } },
      { state: 'error', status: 'Bo is out.' },
      { state: 'completed' },
    ]);
    expect(new Set(completed.map((event) => event.type === 'tool' && event.id)).size).toBe(3);
    const text = events.flatMap(([kind, piece]) => (kind === 'data' ? [piece] : [])).join('');
    expect(text).toBe('Hm. ask: {"said":"Cy"}; Be brief.');
    expect(events.at(-1)).toEqual(['complete', true]);

    models.setting.play = ({ tools }) => ({ text: `tools: ${tools.length}` });
    expect((await run()).events[0]).toEqual(['data', 'tools: 0']);
  },
);

test.each(services)('a cancelled run of %s ends at once', async (service) => {
  await connections.create(models.connection(service));
  models.setting.play = () => ({ text: 'And then '.repeat(1000) });
  models.setting.pace = 5;
  const stop = new AbortController();
  let pieces = 0;
  let stoppedAt = 0;
  const ended = new Promise<Error>((onError) => {
    const onData = () => {
      if (++pieces !== 3) return;
      stoppedAt = performance.now();
      stop.abort();
    };
    llm.generate(question, { onData, onError, onComplete: () => {} }, null, { abortSignal: stop.signal });
  });
  expect(await ended).toMatchObject({ name: 'AbortError' });
  expect(performance.now() - stoppedAt).toBeLessThan(100);
  await expect.poll(() => models.answering.size).toBe(0);
  expect(pieces).toBe(3);
  expect(connections.list()[0]?.lastStatus).toBe('disconnected');
});

test.each(services)('a run of %s that is cancelled before its request asks no model', async (service) => {
  await connections.create(models.connection(service));
  const stop = new AbortController();
  const getTools = () => {
    stop.abort();
    return [];
  };
  const options = { plugins: [{ getTools, execute: async () => null }] };
  const play = vi.fn(() => ({ text: 'Ann.' }));
  models.setting.play = play;
  expect((await run({ abortSignal: stop.signal }, options)).error).toMatchObject({ name: 'AbortError' });
  // A request of the cancelled run would have been answered before the next one.
  expect((await run()).events.at(-1)).toEqual(['complete', true]);
  expect(play).toHaveBeenCalledOnce();
});

const label = {
  ollama: 'Ollama',
  openai: 'OpenAI',
  lmstudio: 'LM Studio',
  anthropic: 'Anthropic',
  gemini: 'Google Gemini',
};
const failed = (service: ProviderKey) =>
  `AI generation failed on ${label[service]}. Check the provider and try again.`;

test.each(
  services.flatMap((service): [string, ProviderKey, Partial<Setting>, string, string][] => [
    [
      'breaks off',
      service,
      { fault: 'cut', play: () => ({ text: 'Once upon a time' }) },
      `${failed(service)} The connection broke off before the answer was complete.`,
      'Once',
    ],
    [
      'is a web page',
      service,
      { fault: 'web page' },
      `${failed(service)} A web page answers there, and no model. Check the address.`,
      '',
    ],
    [
      'forwards',
      service,
      { fault: 'moved' },
      `${failed(service)} The address forwards to https://new.example${service === 'openai' ? '/v1' : ''}. If that is the server of your models, enter it instead.`,
      '',
    ],
    [
      'ends in an error',
      service,
      { fault: 'error', play: () => ({ text: 'Once upon a time' }) },
      `${failed(service)} Too much to do.`,
      'Once',
    ],
    [
      'talks nonsense',
      service,
      { fault: 'nonsense' },
      `${failed(service)} The answer has a form that no such service uses. Check the address.`,
      '',
    ],
    [
      'limits the rate',
      service,
      { play: () => ({ refusal: { status: 429, message: 'Try again in 20 s.' } }) },
      `${failed(service)} Try again in 20 s.`,
      '',
    ],
    [
      'has no credit',
      service,
      { play: () => ({ refusal: { status: 402, message: 'No credit\nfor key-of-openai.' } }) },
      `${failed(service)} No credit for ${service === 'openai' ? '•••' : 'key-of-openai'}.`,
      '',
    ],
  ]),
)('a service %s: %s', async (_, service, setting, message, written) => {
  await connections.create(models.connection(service));
  Object.assign(models.setting, { ...setting });
  const { events, error } = await run();
  expect(error).toMatchObject({ message, kind: 'unknown', modelId: 'model-a' });
  expect(events).toEqual(written ? [['data', written]] : []);
  await expect.poll(() => connections.list()[0]?.lastStatus).toBe('error');
});

test('without a usable connection no request is sent', async () => {
  expect((await run()).error?.message).toContain('No AI connections configured.');
  const { id } = await connections.create({ providerKey: 'openai', enabled: true });
  expect((await run()).error?.message).toBe(
    'OpenAI is missing required setting(s): apiKey. Update the connection and try again.',
  );
  await connections.update(id, { enabled: false });
  const { error } = await run();
  expect(error?.message).toContain('All AI connections are disabled.');
  expect(error).not.toHaveProperty('kind');
});

test('LM Studio gets requests with a reasoning effort over HTTP, and conversations over its socket', async () => {
  const { id } = await connections.create(models.connection('lmstudio'));
  await testConnection(connections, id);
  models.setting.play = ({ messages }) => ({
    reasoning: 'Hm.',
    text: messages.map(({ role, content }) => `${role}: ${content}`).join(', '),
  });
  const paths = () => models.requests.splice(0).map(({ path }) => path);
  paths();
  for (const forceNonStreaming of [false, true]) {
    const { events, usage } = await run({ reasoningEffort: 'high' }, { forceNonStreaming });
    expect(events).toContainEqual(['reasoning', 'Hm.']);
    expect(events.at(-2)).toEqual(['data', 'system: Be brief., user: Who goes there?']);
    expect(usage).toEqual({ promptTokens: 7, predictedTokens: 5, totalTokens: 12, tokensPerSecond: 9 });
    expect(models.requests.at(-1)!.body).toMatchObject({
      reasoning: 'high',
      store: false,
      stream: !forceNonStreaming,
    });
    // The socket is for loading the model.
    expect(paths()).toEqual(['/llm', '/api/v1/chat']);
  }
  await run({ reasoningEffort: 'high' }, {}, [...question, { role: 'assistant', content: 'Me.' }]);
  expect(paths()).toEqual(['/llm']);
});

test('a server that was off when its models were read is not said to have none switched on', async () => {
  const settings = { endpoint: 'http://127.0.0.1:9' };
  const { id } = await connections.create({ providerKey: 'ollama', enabled: true, settings });
  await expect(testConnection(connections, id)).rejects.toThrow('Ollama is not reachable');
  expect((await run()).error?.message).toContain('because its last test has failed.');
});

test('a run on a connection that then leads to another service does not mark that as connected', async () => {
  const { id } = await connections.create(models.connection('ollama'));
  models.setting.play = () => ({ text: 'And then '.repeat(20) });
  models.setting.pace = 5;
  const answered = run();
  await expect.poll(() => models.requests.map(({ path }) => path)).toContain('/api/chat');
  await connections.update(id, { settings: { endpoint: 'http://127.0.0.1:9' } });
  expect((await answered).events.at(-1)).toEqual(['complete', true]);
  expect(connections.getById(id)?.lastStatus).toBe('disconnected');
});

test.each(['switched off', 'deleted'])('a run ends when its connection is %s', async (end) => {
  const { id } = await connections.create(models.connection('ollama'));
  models.setting.fault = 'silent';
  const answered = run();
  await expect.poll(() => models.answering.size).toBe(1);
  if (end === 'deleted') connections.remove(id);
  else await connections.update(id, { enabled: false });
  expect((await answered).error?.message).toContain('is no longer available.');
});

test('a model that LM Studio unloads before the first word is asked once more', async () => {
  await connections.create(models.connection('lmstudio'));
  const { load } = models.loaded;
  let loads = 0;
  models.loaded.load = (modelId) => ++loads > 1 && load(modelId);
  models.loaded.unload('model-a');
  expect((await run()).events.at(-1)).toEqual(['complete', true]);

  models.loaded.unload('model-a');
  models.loaded.load = () => false;
  expect((await run()).error).toMatchObject({ kind: 'model_missing' });
  models.loaded.load = load;
});

test('a tool call that LM Studio cannot read is shown as failed', async () => {
  await connections.create(models.connection('lmstudio'));
  const options = toolbox(async () => null);
  const failed = { type: 'tool', state: 'error', status: 'No valid JSON', done: true };
  models.setting.play = () => ({ text: 'I ask Ann.', unreadableCall: 'No valid JSON' });
  expect((await run({}, options)).events).toMatchObject([
    ['data', 'I ask Ann.'],
    ['tool', failed],
    ['complete', true],
  ]);
  expect((await run()).events).toEqual([
    ['data', 'I ask Ann.'],
    ['complete', true],
  ]);
  models.setting.play = () => ({ unreadableCall: 'No valid JSON' });
  const { events, error } = await run({}, options);
  expect(events).toMatchObject([['tool', failed]]);
  expect(error?.message).toContain('nobody can read: No valid JSON');
});

test.each(services)(
  'a model of %s that calls a tool though it has none is asked only once',
  async (service) => {
    await connections.create(models.connection(service));
    const play = vi.fn(() => ({ text: 'I ask Ann.', calls: [{ name: 'ask', arguments: { name: 'Ann' } }] }));
    models.setting.play = play;
    await run();
    expect(play).toHaveBeenCalledOnce();
  },
);

test('tokens are counted by the model if it is loaded, and estimated otherwise', async () => {
  await connections.create(models.connection('lmstudio'));
  const request = {
    messages: question,
    messageText: 'Who goes there?',
    attachmentText: ' ',
    toolText: 'one two',
  };
  models.loaded.unload('model-a');
  expect(await llm.estimateTokens(request)).toMatchObject({
    promptTokens: 9,
    isEstimate: true,
    attachmentTokens: 0,
  });
  expect(models.loaded.list()).toEqual([]);
  models.loaded.load('model-a');
  expect(await llm.estimateTokens(request)).toMatchObject({
    // The prompt template adds one word to each turn.
    promptTokens: 2 + 2 + 3 + 2,
    messageTokens: 3,
    attachmentTokens: null,
    toolTokens: 2,
    isEstimate: false,
    providerKey: 'lmstudio',
    modelId: 'model-a',
  });
  models.setting.hasSystemRole = false;
  expect(await llm.estimateTokens(request)).toMatchObject({ promptTokens: 1 + 2 + 3 + 2, isEstimate: false });
  expect(await llm.estimateTokens({ messages: [question[0]!] })).toMatchObject({ isEstimate: true });
  expect(await llm.estimateTokens({ messages: [] })).toBeNull();
});

test.each<ProviderKey>(['lmstudio', 'ollama'])(
  '%s gets the password of its address as a header',
  async (service) => {
    const { settings, ...connection } = models.connection(service);
    const endpoint = settings!.endpoint!.replace('//', '//ann:p%40ss@');
    await connections.create({ ...connection, settings: { ...settings, endpoint } });
    expect((await run()).error).toBeUndefined();
    const authorization = `Basic ${Buffer.from('ann:p@ss').toString('base64')}`;
    expect(models.requests[0]!.headers).toMatchObject({ authorization });
  },
);

test.each<[ProviderKey, string]>([
  ['lmstudio', 'endpoint'],
  ['ollama', 'endpoint'],
  ['openai', 'baseUrl'],
])('secrets in the address of %s are neither logged nor shown', async (providerKey, address) => {
  const log = vi.spyOn(Object.getPrototypeOf(logger.child('TEST')), 'log');
  const settings = { [address]: 'http://ann:p%40ss@127.0.0.1:9?key=river-stone', apiKey: 'none' };
  const { id } = await connections.create({
    providerKey,
    enabled: true,
    settings: { ...settings, model: 'model-a' },
  });
  const { error } = await run();
  expect(error).toMatchObject({ kind: 'provider_unreachable' });
  const refusal = await testConnection(connections, id).catch((reason: Error) => reason);
  const told = inspect([log.mock.calls, error, refusal], { depth: 9 });
  log.mockRestore();
  expect(told).toContain('http://127.0.0.1:9');
  expect(told).not.toMatch(/p(%40|@)ss|river-stone/);
});

test('a key in the address is left out where the service quotes it', async () => {
  const { settings, ...connection } = models.connection('ollama');
  const endpoint = `${settings!.endpoint}?key=river-stone`;
  await connections.create({ ...connection, settings: { ...settings, endpoint } });
  models.setting.play = () => ({ refusal: { status: 401, message: 'There is no key river-stone.' } });
  expect((await run()).error!.message).toContain('There is no key •••.');
});

test.each<[ProviderKey, string, ReasoningEffort, object]>([
  ['ollama', 'model-a', 'off', { think: false }],
  ['ollama', 'gpt-oss:20b', 'high', { think: 'high' }],
  ['openai', 'gpt-5-mini', 'low', { reasoning: { summary: 'auto', effort: 'low' } }],
  ['openai', 'gpt-5-mini', 'off', { reasoning: { summary: 'auto', effort: 'medium' } }],
  [
    'anthropic',
    'claude-opus-4-1',
    'low',
    { thinking: { type: 'enabled', budget_tokens: 4096 }, max_tokens: 32_000 },
  ],
  [
    'anthropic',
    'claude-sonnet-5',
    'high',
    { thinking: { type: 'adaptive' }, output_config: { effort: 'high' } },
  ],
  ['anthropic', 'claude-sonnet-5', 'off', { thinking: { type: 'disabled' }, max_tokens: 64_000 }],
  ['gemini', 'gemini-2.5-flash', 'off', { generationConfig: { thinkingConfig: { thinkingBudget: 0 } } }],
  ['gemini', 'gemini-3.5-flash', 'high', { generationConfig: { thinkingConfig: { thinkingLevel: 'HIGH' } } }],
])('%s tells %s to think: %s', async (service, model, reasoningEffort, body) => {
  models.setting.models = [
    'model-a',
    'gpt-oss:20b',
    'gpt-5-mini',
    'claude-opus-4-1',
    'claude-sonnet-5',
    'gemini-2.5-flash',
    'gemini-3.5-flash',
  ];
  const { id } = await connections.create(models.connection(service));
  await testConnection(connections, id);
  await connections.update(id, {
    settings: { ...models.connection(service).settings, model, defaultModel: model },
  });
  expect((await run({ reasoningEffort, temperature: 0.5 })).error).toBeUndefined();
  expect(models.requests.at(-1)!.body).toMatchObject(body);
});

test('an Ollama model without tool support gets no tools', async () => {
  const { id } = await connections.create(models.connection('ollama'));
  models.setting.abilities = ['completion'];
  await testConnection(connections, id);
  models.setting.play = ({ tools }) => ({ text: `tools: ${tools.length}` });
  expect((await run({}, toolbox(vi.fn()))).events[0]).toEqual(['data', 'tools: 0']);
});

test('an Ollama model whose update has taken away its reasoning still answers, and a test finds out what it can do', async () => {
  const { id } = await connections.create(models.connection('ollama'));
  const update = (...abilities: string[]) => {
    models.setting.abilities = abilities;
  };
  /** Asks a question. Returns the value for reasoning in each of its requests. */
  const ask = async () => {
    models.requests.length = 0;
    expect((await run({ reasoningEffort: 'on' })).error).toBeUndefined();
    return models.requests.flatMap(({ path, body }) =>
      path === '/api/chat' ? [(body as { think?: boolean }).think] : [],
    );
  };
  await testConnection(connections, id);
  update('completion');
  expect(await ask()).toEqual([true, undefined]);
  await testConnection(connections, id);
  expect(await ask()).toEqual([undefined]);
  // Traits that the run detects in an answer are kept beside that.
  models.setting.play = () => ({ text: '<think>Hm.</think>Yes.' });
  expect(await ask()).toEqual([undefined]);
  update('completion', 'thinking');
  await testConnection(connections, id);
  expect(await ask()).toEqual([true]);
});

test('a long prompt gets a larger context from Ollama, up to the model’s limit', async () => {
  await connections.create(models.connection('ollama'));
  models.setting.play = () => ({ text: 'Yes.' });
  const roomFor = async (letters: number) => {
    await run({}, {}, [{ role: 'user', content: 'ї'.repeat(letters) }]);
    return (models.requests.at(-1)!.body as { options: { num_ctx?: number } }).options.num_ctx;
  };
  expect(await roomFor(1000)).toBeUndefined();
  expect(await roomFor(5000)).toBe(8192);
  expect(await roomFor(50_000)).toBe(9000);
  // A smaller context would make Ollama load the model again. After five minutes it is unloaded anyway.
  expect(await roomFor(1000)).toBe(9000);
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 301_000);
  expect(await roomFor(1000)).toBeUndefined();
  now.mockRestore();
});

test('LM Studio loads a model with room for long requests, and again with more if it was loaded by the program', async () => {
  const { id } = await connections.create(models.connection('lmstudio'));
  models.loaded.unload('model-a');
  models.setting.contextLength = 20_000;
  await testConnection(connections, id);
  models.setting.play = () => ({ text: 'Yes.' });
  /** Asks a question and returns the context that was requested for the model. */
  const contextAfter = async (letters: number) => {
    expect((await run({}, {}, [{ role: 'user', content: 'a'.repeat(letters) }])).error).toBeUndefined();
    return models.loaded.contextOf('model-a');
  };
  /** The limit that a chat shows below a question. */
  const shownLimit = async () => (await llm.estimateTokens({ messages: question }))?.contextLength;
  expect(await contextAfter(1000)).toBe(16_384);
  expect(await shownLimit()).toBe(40_000);
  restart();
  await testConnection(connections, id);
  expect(await shownLimit()).toBe(16_384);
  expect(await contextAfter(60_000)).toBe(32_768);
  expect(await shownLimit()).toBe(32_768);
  expect(await contextAfter(1000)).toBe(32_768);

  // Two long requests wait until another one has its answer. Only the first of them loads the model again.
  const isAsked = new Promise<void>((resolve) => {
    models.setting.play = () => {
      resolve();
      return { text: 'Yes. '.repeat(300) };
    };
  });
  models.setting.pace = 50;
  const other = run();
  await isAsked;
  models.setting.play = () => ({ text: 'Yes.' });
  const long = [contextAfter(300_000), contextAfter(300_000)];
  models.setting.pace = 0;
  expect((await other).error).toBeUndefined();
  expect(await Promise.all(long)).toEqual([40_000, 40_000]);

  // The writer has loaded it with another context. It is used as it is, and requested when the model is loaded again.
  models.loaded.load('model-a', 24_000);
  await testConnection(connections, id);
  expect(await contextAfter(300_000)).toBe(24_000);
  models.loaded.unload('model-a');
  expect(await contextAfter(1000)).toBe(24_000);

  // The machine has too little memory for all that is needed, or even for the least. No model gets less than before.
  models.setting.memory = 24_000;
  expect(await contextAfter(300_000)).toBe(24_000);
  models.loaded.unload('model-a');
  expect(await contextAfter(300_000)).toBe(20_000);
  models.loaded.unload('model-a');
  models.setting.memory = 8000;
  expect(await contextAfter(1000)).toBeUndefined();
  expect(models.loaded.list()).toContain('model-a');
  models.loaded.unload('model-a');
});

test.each<CompletionOpts>([{}, { reasoningEffort: 'high' }])(
  'a request that is too long for the model that the writer has loaded in LM Studio says so: %o',
  async (opts) => {
    const { id } = await connections.create(models.connection('lmstudio'));
    await testConnection(connections, id);
    models.loaded.load('model-a', 4096);
    const { error } = await run(opts, {}, [{ role: 'user', content: 'word '.repeat(5011) }]);
    expect(error?.message).toBe(
      'The request has 5011 tokens, which is too many. LM Studio has loaded the model with a context length of 4096. Load it there again with a larger one.',
    );
    models.setting.play = () => ({ text: 'Once upon', stopReason: 'contextLengthReached' });
    const { error: end } = await run();
    expect(end?.message).toMatch(
      /^The answer was cut off at the limit of the model. LM Studio has .* of 4096/,
    );
    expect(models.loaded.contextOf('model-a')).toBe(4096);
    expect(connections.getById(id)?.lastStatus).toBe('connected');
    models.loaded.unload('model-a');
  },
);

test.each<ProviderKey>(['ollama', 'lmstudio'])('%s reports that it has cut a prompt', async (service) => {
  await connections.create(models.connection(service));
  models.loaded.load('model-a');
  models.setting.play = () => ({ text: 'Yes.' });
  const isCut = async (words: number) => {
    const last: LlmMessage = { role: 'user', content: 'їжа '.repeat(words) };
    const { events, usage } = await run({}, {}, [...question, { role: 'assistant', content: 'Me.' }, last]);
    expect(events.at(-1)).toEqual(['complete', true]);
    return usage;
  };
  expect(await isCut(4000)).not.toHaveProperty('isPromptCut');
  expect(await isCut(9000)).toHaveProperty('isPromptCut', true);
});

test.each<[ProviderKey, string, object]>([
  ['ollama', 'gpt-oss:20b', { options: { num_predict: 1144 } }],
  ['ollama', 'model-a', { options: { num_predict: 120 }, think: false }],
  ['lmstudio', 'model-a', { max_output_tokens: 120, reasoning: 'off' }],
  ['openai', 'gpt-5-mini', { max_output_tokens: 8312 }],
  ['openai', 'gpt-4o-mini', { max_output_tokens: 120 }],
])('%s: the reasoning of %s does not count against the answer’s length', async (service, model, body) => {
  models.setting.models = [model];
  const { settings, ...connection } = models.connection(service);
  const { id } = await connections.create({
    ...connection,
    settings: { ...settings, model, defaultModel: model },
  });
  await testConnection(connections, id);
  await run({ maxTokens: 120, reasoningEffort: 'off' });
  expect(models.requests.at(-1)!.body).toMatchObject(body);
});

test('the format of a model’s reasoning is detected and stored', async () => {
  const { id } = await connections.create(models.connection('ollama'));
  await testConnection(connections, id);
  models.setting.play = () => ({ text: '<thinking>Hm.</thinking>Yes.' });
  expect((await run()).events).toContainEqual(['reasoning', 'Hm.']);
  const traits = { reasoningWrapper: 'think-tag', reasoningTag: { start: '<thinking>', end: '</thinking>' } };
  expect(connections.getById(id)?.modelsCache?.chat[0]).toMatchObject({ id: 'model-a', traits });
});

test('after a restart, new traits of a model join those that are stored', async () => {
  const { id } = await connections.create(models.connection('openai'));
  await testConnection(connections, id);
  models.setting.hasSystemRole = false;
  await run();
  restart();
  models.setting.play = () => ({ reasoning: 'Hm.', text: 'Yes.' });
  await run();
  models.requests.length = 0;
  await run({ maxTokens: 120 });
  // The first request already has no system message, and leaves room for the reasoning.
  expect(models.requests.map(({ body }) => body)).toEqual([
    expect.not.objectContaining({ instructions: expect.anything() }),
  ]);
  expect(models.requests[0]!.body).toMatchObject({ max_output_tokens: 120 + 8192 });
});

test.each(bothWays)(
  'reasoning that began in the prompt is no answer of $service, also between calls; streaming: $isStreaming',
  async ({ service, isStreaming }) => {
    await connections.create(models.connection(service));
    models.setting.play = ({ messages }) =>
      messages.at(-1)!.role === 'tool'
        ? { text: 'I know.</think>Ann.' }
        : { text: 'I ask.</think>Wait. ', calls: [{ name: 'ask', arguments: { name: 'Ann' } }] };
    const options = toolbox(async () => 'Yes.');
    expect((await run({}, { ...options, forceNonStreaming: !isStreaming })).answer).toBe('Wait. Ann.');
  },
);

test('a model may quote tags of reasoning that it has read in the story', async () => {
  await connections.create(models.connection('ollama'));
  const text = 'The robot typed </think> and left.';
  const calls = [{ name: 'ask', arguments: { name: 'Ann' } }];
  models.setting.play = ({ messages, tools }) =>
    tools.length && messages.at(-1)!.role !== 'tool' ? { calls } : { text };
  expect((await run({}, {}, [{ role: 'user', content: `Rewrite: ${text}` }])).answer).toBe(text);
  expect(
    (
      await run(
        {},
        toolbox(async () => text),
      )
    ).answer,
  ).toBe(text);
});

test('reasoning that stands in an earlier answer of a chat does not let the next one keep its own', async () => {
  await connections.create(models.connection('ollama'));
  models.setting.play = () => ({ text: 'Hm.</think>Yes.' });
  const earlier: LlmMessage = { role: 'assistant', content: 'I plan.</think>Hello.' };
  expect((await run({}, {}, [...question, earlier, question[1]!])).answer).toBe('Yes.');
});

test('reasoning that began in the prompt leaves the answer, and is recognized at once the next time', async () => {
  await connections.create(models.connection('ollama'));
  models.setting.play = () => ({ text: 'Hm.</think>Yes.' });
  const reasoning = [
    ['thinking', true],
    ['reasoning', 'Hm.'],
    ['thinking', false],
    ['data', 'Yes.'],
    ['complete', true],
  ];
  expect((await run()).events).toEqual([['data', 'Hm.'], ...reasoning]);
  expect((await run()).events).toEqual(reasoning);
  models.setting.play = () => ({ text: 'Yes.' });
  expect((await run()).events.at(-2)).toEqual(['data', 'Yes.']);
  expect((await run()).events).toEqual(reasoning.slice(3));
});

test('an enabled model is used when the service does not have the default one', async () => {
  const { settings, ...connection } = models.connection('openai');
  const { defaultModel, ...others } = settings!;
  const { id } = await connections.create({ ...connection, settings: others });
  await testConnection(connections, id);
  expect((await run()).error?.message).toMatch(/^OpenAI has no enabled model available .* Enable a model or/);
  availability.upsert({ providerId: id, modelId: 'model-b', enabled: true });
  await run();
  expect(models.requests.at(-1)!.body).toMatchObject({ model: 'model-b' });
});

async function connectThinkingModel() {
  models.setting.models = ['gpt-5-mini'];
  const { settings, ...connection } = models.connection('openai');
  const { id } = await connections.create({
    ...connection,
    settings: { ...settings, defaultModel: 'gpt-5-mini' },
  });
  await testConnection(connections, id);
}

test('options that only OpenAI supports are added to its request', async () => {
  await connectThinkingModel();
  const customOpts = { reasoning: { summary: 'detailed' }, service_tier: 'flex', max_output_tokens: 99 };
  await run({ verbosity: 'low', maxTokens: 5, reasoningEffort: 'high', customOpts });
  expect(models.requests.at(-1)!.body).toMatchObject({
    model: 'gpt-5-mini',
    text: { verbosity: 'low' },
    reasoning: { summary: 'detailed', effort: 'high' },
    service_tier: 'flex',
    max_output_tokens: 99,
  });
});

test('an account without access to reasoning summaries still gets answers', async () => {
  await connectThinkingModel();
  models.requests.length = 0;
  const message = 'Your organization must be verified to generate reasoning summaries.';
  models.setting.play = () =>
    models.requests.length === 1 ? { refusal: { status: 400, message } } : { text: 'Yes.' };
  expect((await run({ reasoningEffort: 'low' })).events).toEqual([
    ['data', 'Yes.'],
    ['complete', true],
  ]);
  expect(models.requests.map(({ body }) => (body as { reasoning: unknown }).reasoning)).toEqual([
    { summary: 'auto', effort: 'low' },
    { effort: 'low' },
  ]);
});

test.each(services)('a model of %s may call tools as often as its work demands', async (service) => {
  const { id } = await connections.create(models.connection(service));
  await testConnection(connections, id);
  let story = 0;
  models.setting.play = () => {
    const scene = `Scene ${Math.floor(story / 2)}`;
    // It looks at the whole story again after each change.
    const name = story % 2 ? scene : 'all';
    return story < 60 ? { calls: [{ name: 'ask', arguments: { name } }] } : { text: 'Done.' };
  };
  const { events } = await run(
    { reasoningEffort: null },
    toolbox(async () => `Version ${++story}`),
  );
  expect(events.slice(-2)).toEqual([
    ['data', 'Done.'],
    ['complete', true],
  ]);
});

test.each(services)('a model of %s that calls the same tools for ever is stopped', async (service) => {
  await connections.create(models.connection(service));
  let calls = 0;
  models.setting.play = () => ({ calls: [{ name: 'ask', arguments: { name: ['Ann', 'Bo'][calls % 2] } }] });
  const execute = vi.fn(async (_, { parameters }) => {
    calls++;
    return parameters;
  });
  const { error } = await run({}, toolbox(execute));
  expect(error?.message).toMatch(/^The model made the same calls again and again/);
  expect(execute).toHaveBeenCalledTimes(12);
  await expect.poll(() => connections.list()[0]?.lastStatus).toBe('connected');
});

test.each([true, false])(
  'a server of OpenAI’s form that keeps no responses gets the whole conversation; streaming: %s',
  async (isStreaming) => {
    await connections.create(models.connection('openai'));
    models.setting.isCompatible = true;
    models.setting.play = ({ messages }) => {
      const texts = messages.map(({ role, content }) => `${role}: ${content}`);
      if (messages.length > 5) return { reasoning: 'So.', text: texts.join('|') };
      return { text: 'Hm. ', calls: [{ name: 'ask', arguments: { name: `Ann ${messages.length}` } }] };
    };
    const options = toolbox(async (_, { parameters }) => parameters);
    const { events } = await run({}, { ...options, forceNonStreaming: !isStreaming });
    expect(events).toContainEqual(['reasoning', 'So.']);
    expect(events.at(-2)?.[1]).toBe(
      'system: Be brief.|user: Who goes there?|assistant: |tool: {"name":"Ann 2"}|assistant: |tool: {"name":"Ann 4"}',
    );
  },
);

test('a server of Ollama’s form may begin with nothing, leave out what is empty and write parameters as text', async () => {
  await connections.create(models.connection('ollama'));
  models.setting.isCompatible = true;
  models.setting.play = ({ messages }) =>
    messages.length > 3
      ? { reasoning: 'So.', text: `${messages.at(-1)!.content}</think>` }
      : { calls: [{ name: 'ask', arguments: { name: 'Ann' } }] };
  const { answer, error } = await run(
    {},
    toolbox(async (_, { parameters }) => parameters),
  );
  expect(error).toBeUndefined();
  expect(answer).toBe('{"name":"Ann"}');
});

test('a tool call that the validation refuses does not run, and the model gets the reason', async () => {
  await connections.create(models.connection('ollama'));
  models.setting.play = ({ messages }) => {
    const answer = messages.find(({ role }) => role === 'tool');
    return answer ? { text: answer.content } : { calls: [{ name: 'ask', arguments: { name: 'Ann' } }] };
  };
  const reason = { extra: { reason: 'Ann sleeps.' } };
  const execute = vi.fn();
  const { events } = await run({ toolExecutionValidation: () => reason }, toolbox(execute));
  expect(events).toEqual([
    ['tool', { type: 'tool_abort', name: 'ask', params: { name: 'Ann' }, reason }],
    ['data', 'Error: Ann sleeps.'],
    ['complete', true],
  ]);
  expect(execute).not.toHaveBeenCalled();
});

test('a run whose callback throws ends with an error', async () => {
  await connections.create(models.connection('lmstudio'));
  const onError = vi.fn();
  const onData = () => {
    throw new Error('The page is gone.');
  };
  await llm.generate(question, { onData, onError, onComplete: () => {} });
  expect(onError).toHaveBeenCalledOnce();
});

test('an answer that has only reasoning is an error, but one that has called a tool is not', async () => {
  await connections.create(models.connection('ollama'));
  const calls = [{ name: 'ask', arguments: { name: 'Ann' } }];
  models.setting.play = ({ messages, tools }) =>
    tools.length && messages.at(-1)!.role !== 'tool' ? { calls } : { reasoning: 'Hm.', text: ' ' };
  expect((await run()).error?.message).toMatch(/^The model has written nothing\./);
  const { events } = await run(
    {},
    toolbox(async () => null),
  );
  expect(events.at(-1)).toEqual(['complete', true]);
});

test('an endless answer is cut off at the length limit', async () => {
  await connections.create(models.connection('ollama'));
  models.setting.play = () => ({ text: 'On and on. '.repeat(100_000) });
  const { events, error } = await run({}, { forceNonStreaming: true });
  expect(events).toEqual([['data', expect.stringMatching(/^(On and on\. ){90000}/)]]);
  expect(error?.message).toBe('The answer was cut off at the limit of the model.');
});

test.each(services)('a response with an endless line fails: %s', async (service) => {
  await connections.create(models.connection(service));
  models.setting.fault = 'endless line';
  expect((await run()).error?.message).toContain('The answer is longer than that of any model.');
});

test('a tool call with endless parameters is refused, and the model gets the reason', async () => {
  await connections.create(models.connection('ollama'));
  models.setting.play = ({ messages }) => {
    const answer = messages.find(({ role }) => role === 'tool');
    const name = 'On and on. '.repeat(100_000);
    return answer ? { text: answer.content } : { calls: [{ name: 'ask', arguments: { name } }] };
  };
  const execute = vi.fn();
  const { events } = await run({}, toolbox(execute));
  expect(events).toContainEqual(['data', 'Error: The parameters are too long.']);
  expect(execute).not.toHaveBeenCalled();
});

test.each(services)('%s may be silent for long, and can be cancelled meanwhile', async (service) => {
  await connections.create(models.connection(service));
  models.setting.fault = 'silent';
  const stop = new AbortController();
  const ended = run({ abortSignal: stop.signal });
  await expect.poll(() => models.requests.length, { timeout: 10_000 }).toBeGreaterThan(0);
  stop.abort();
  expect((await ended).error).toMatchObject({ name: 'AbortError' });
  await expect.poll(() => models.answering.size, { timeout: 10_000 }).toBe(0);
});

test('a service that is silent until the time limit has failed', async () => {
  await connections.create(models.connection('ollama'));
  models.setting.fault = 'silent';
  expect((await run({ abortSignal: AbortSignal.timeout(50) })).error).toMatchObject({ kind: 'timeout' });
});
