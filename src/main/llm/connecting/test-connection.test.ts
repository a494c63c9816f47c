import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ProviderKey, ProviderModel } from '#shared/records/models';
import { createTestDatabase } from '../../../../test/support/database';
import { startModels } from '../../../../test/support/models';
import { eventually } from '../../../../test/support/waiting';
import { LlmProvidersModel } from '../connections';
import { LlmProviderConnectionTester } from './connection-tester';
import { LlmProviderHealthScheduler } from './health';
import { testConnection } from './test-connection';

let models: Awaited<ReturnType<typeof startModels>>;
beforeAll(async () => {
  models = await startModels({ models: ['b-model', 'A-model', 'text-embedding'], contextLength: 9000 });
});
afterAll(() => models.stop());

let connections: LlmProvidersModel;
beforeEach(() => {
  models.setting.fault = null;
  const plain = { seal: async (text: string) => text, open: async (text: string) => text };
  connections = new LlmProvidersModel(createTestDatabase().db, plain);
});

const onOrOff = { allowedOptions: ['off', 'on'], defaultOption: 'on' };

const efforts = { allowedOptions: ['off', 'low', 'high'], defaultOption: 'low' };

test.each<[ProviderKey, Partial<ProviderModel>]>([
  [
    'lmstudio',
    {
      name: 'A-MODEL',
      maxContextLength: 18_000,
      capabilities: { tools: true, vision: false, reasoning: efforts as never },
    },
  ],
  ['ollama', { maxContextLength: 9000, capabilities: { tools: true, reasoning: onOrOff as never } }],
  ['openai', { name: 'A-model' }],
  ['anthropic', { name: 'A-MODEL', maxContextLength: 9000 }],
  ['gemini', { name: 'A-MODEL', maxContextLength: 9000 }],
])('%s lists its models', async (providerKey, first) => {
  const { id } = await connections.create(models.connection(providerKey));
  const tested = await testConnection(connections, id);
  expect(tested).toMatchObject({ lastStatus: 'connected', lastTestedAt: tested.modelsCache?.fetchedAt });
  const { chat = [] } = tested.modelsCache ?? {};
  expect(chat[0]).toMatchObject({ id: 'A-model', ...first });
  // OpenAI and Gemini also list models that cannot chat. They must be filtered out.
  const isMixed = providerKey === 'openai' || providerKey === 'gemini';
  const ids = ['A-model', 'b-model', ...(isMixed ? [] : ['text-embedding'])];
  expect(chat.map((model) => model.id)).toEqual(ids);
});

test('a server that does not answer ends the test, and its models stay known', async () => {
  const { id } = await connections.create(models.connection('ollama'));
  await testConnection(connections, id);
  models.setting.fault = 'silent';
  await expect(testConnection(connections, id, 50)).rejects.toMatchObject({
    kind: 'timeout',
    message: 'Ollama did not respond in time while using the model. Retry the request or check the provider.',
  });
  expect(connections.getById(id)).toMatchObject({ lastStatus: 'error', modelsCache: { chat: [{}, {}, {}] } });
});

test('a server that lists its models and cannot answer is not called connected', async () => {
  const { id } = await connections.create(models.connection('openai'));
  models.setting.fault = 'lists only';
  await expect(testConnection(connections, id)).rejects.toThrow(
    /^The server lists its models, but cannot answer/,
  );
  expect(connections.getById(id)).toMatchObject({ lastStatus: 'error' });
});

test.each<[ProviderKey, string]>([
  ['lmstudio', 'https://new.example'],
  ['ollama', 'https://new.example'],
  ['openai', 'https://new.example/v1'],
  ['anthropic', 'https://new.example'],
  ['gemini', 'https://new.example'],
])(
  'a server of %s that forwards requests is not followed, but the new address is named',
  async (service, address) => {
    const { id } = await connections.create(models.connection(service));
    models.setting.fault = 'moved';
    await expect(testConnection(connections, id)).rejects.toThrow(` forwards to ${address}. If`);
  },
);

test('a test of settings that changed meanwhile starts over with the new ones', async () => {
  const { id } = await connections.create({
    providerKey: 'ollama',
    settings: { endpoint: 'http://127.0.0.1:9' },
  });
  const { settings } = models.connection('ollama');
  const refused = testConnection(connections, id);
  await connections.update(id, { settings });
  expect(await refused).toMatchObject({ lastStatus: 'connected', settings });

  // The test of a silent server ends at once when its settings change.
  models.setting.fault = 'silent';
  const silent = testConnection(connections, id);
  await eventually(() => expect(models.answering.size).toBe(1));
  await connections.update(id, { settings: { endpoint: 'http://127.0.0.1:9' } });
  await expect(silent).rejects.toThrow('Ollama is not reachable at http://127.0.0.1:9.');
  const running = testConnection(connections, id);
  connections.remove(id);
  await expect(running).rejects.toThrow(`LLM provider connection ${id} not found.`);
});

test('two tests of one connection at the same time are one, and `onTested` is called before it ends', async () => {
  const { id } = await connections.create({
    providerKey: 'ollama',
    settings: { endpoint: 'http://127.0.0.1:9' },
  });
  const onTested = vi.fn(async () => {});
  const tester = new LlmProviderConnectionTester(connections, onTested);
  const outcomes = await Promise.allSettled([tester.testConnection(id), tester.testConnection(id)]);
  expect(outcomes).toMatchObject([{ reason: { kind: 'provider_unreachable' } }, { status: 'rejected' }]);
  expect(onTested.mock.calls).toEqual([[id]]);
  await expect(tester.testConnection(id)).rejects.toThrow('Ollama is not reachable at http://127.0.0.1:9.');
  expect(onTested).toHaveBeenCalledTimes(2);
});

test('connections are checked soon after the start and then every half an hour, one after the other', async () => {
  vi.useFakeTimers();
  const tested: string[] = [];
  let finish = () => {};
  const testConnection = (id: string) => {
    tested.push(id);
    return id === 'slow'
      ? new Promise<never>((resolve) => (finish = resolve as never))
      : Promise.reject(new Error('off'));
  };
  const list = () => ['broken', 'slow', 'off', 'last'].map((id) => ({ id, enabled: id !== 'off' }) as never);
  const scheduler = new LlmProviderHealthScheduler({ list }, { testConnection });
  scheduler.start(Date.now() - 4000);
  await vi.advanceTimersByTimeAsync(5999);
  expect(tested).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(tested).toEqual(['broken', 'slow']);
  await vi.advanceTimersByTimeAsync(30 * 60_000);
  expect(tested).toEqual(['broken', 'slow']);
  finish();
  await vi.advanceTimersByTimeAsync(0);
  expect(tested).toEqual(['broken', 'slow', 'last']);
  scheduler.stop();
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(tested).toHaveLength(3);
  vi.useRealTimers();
});
