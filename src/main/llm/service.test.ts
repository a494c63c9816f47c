import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { LlmUserFacingError } from '#shared/errors';
import type { LlmMessage, ToolChunk } from '#shared/records/generation';
import type { ProviderKey } from '#shared/records/models';
import { createTestDatabase } from '../../../test/support/database';
import { type Setting, startModels } from '../../../test/support/models';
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
let llm: LlmService;

beforeEach(() => {
  const { db } = createTestDatabase();
  const plain = { seal: async (text: string) => text, open: async (text: string) => text };
  connections = new LlmProvidersModel(db, plain);
  llm = createLlmService(connections, new ModelOverridesModel(db), new ModelAvailabilityModel(db));
  before ??= usual();
  Object.assign(models.setting, before);
  models.asked.length = 0;
});

const question: LlmMessage[] = [
  { role: 'system', content: 'Be brief.' },
  { role: 'user', content: 'Who goes there?' },
];

/** All that a run tells, in a row; neighbouring pieces of text in one. */
async function run(opts?: CompletionOpts, options?: GenerateOptions, messages = question) {
  const heard: [string, unknown][] = [];
  const add = (kind: string) => (what: unknown) => {
    const last = heard.at(-1);
    if (last?.[0] === kind && typeof what === 'string') last[1] += what;
    else heard.push([kind, what]);
  };
  const text = (kind: string) => (piece: { text: string }) => add(kind)(piece.text);
  let error: LlmUserFacingError | undefined;
  let usage = {};
  await llm.generate(
    messages,
    {
      onData: text('data'),
      onReasoning: text('reasoning'),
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
  return { heard, error, usage };
}

const services: ProviderKey[] = ['ollama', 'openai'];
const bothWays = services.flatMap((service) => [
  { service, isStreaming: true },
  { service, isStreaming: false },
]);

test.each(bothWays)(
  '$service thinks, then answers; streaming: $isStreaming',
  async ({ service, isStreaming }) => {
    await connections.create(models.connection(service));
    models.setting.play = ({ messages }) => ({
      reasoning: 'A question. Quite short.',
      text: messages.map(({ role, content }) => `${role}: ${content}`).join('\n'),
    });
    const { heard, error, usage } = await run({}, { forceNonStreaming: !isStreaming });
    expect(error).toBeUndefined();
    expect(heard).toEqual([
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
  '$service asks twice before it answers; streaming: $isStreaming',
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
    const asked: unknown[] = [];
    const options = toolbox(async (_, { tool, parameters }) => {
      asked.push([tool, parameters]);
      const { name } = parameters as { name: string };
      if (name === 'Bo') throw new Error('Bo is out.');
      return { said: name };
    });
    const { heard, error } = await run({}, { ...options, forceNonStreaming: !isStreaming });
    expect(error).toBeUndefined();
    expect(asked).toEqual([
      ['ask', { name: 'Ann' }],
      ['ask', { name: 'Bo' }],
      ['ask', { name: 'Cy', note: 'last' }],
    ]);
    const events = heard.flatMap(([kind, event]) => (kind === 'tool' ? [event as ToolChunk] : []));
    const ended = events.filter((event) => event.type === 'tool' && event.done);
    expect(ended).toMatchObject([
      { state: 'completed', name: 'ask', call: { params: { name: 'Ann' }, result: { said: 'Ann' } } },
      { state: 'error', status: 'Bo is out.' },
      { state: 'completed' },
    ]);
    expect(new Set(ended.map((event) => event.type === 'tool' && event.id)).size).toBe(3);
    const text = heard.flatMap(([kind, piece]) => (kind === 'data' ? [piece] : [])).join('');
    expect(text).toBe('Hm. ask: {"said":"Cy"}; Be brief.');
    expect(heard.at(-1)).toEqual(['complete', true]);

    await run();
    const last = models.asked.at(-1)!.body as { tools?: unknown };
    expect(last.tools ?? []).toEqual([]);
  },
);

test.each(services)('%s is silent at once when it is told to stop', async (service) => {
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
  const { heard, error } = await run();
  expect(error).toMatchObject({ message, kind: 'unknown', modelId: 'model-a' });
  expect(heard).toEqual(written ? [['data', written]] : []);
  await expect.poll(() => connections.list()[0]?.lastStatus).toBe('error');
});

test('without a connection that can run nothing is tried', async () => {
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
