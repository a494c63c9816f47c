import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { Secrets } from '#host';
import { createTestDatabase } from '../../../test/support/database';
import { LlmProvidersModel } from './connections';
import { ModelAvailabilityModel, ModelOverridesModel } from './stored-models';

const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-connections-'));
// With this key file the machine's keyring is not used.
writeFileSync(join(folder, 'key'), 'k'.repeat(43));
afterAll(() => rmSync(folder, { recursive: true }));

const secrets = new Secrets(folder);
const locked = { seal: secrets.seal, open: () => Promise.reject(new Error('locked')) };
const KEY = 'sk-Schlüssel-1';

let { db, sqlite } = createTestDatabase();
let connections: LlmProvidersModel;
beforeEach(() => {
  ({ db, sqlite } = createTestDatabase());
  connections = new LlmProvidersModel(db, secrets);
});

const chat = [{ id: 'm', name: 'M' }];
/** Sets the columns that a successful test sets. */
function markTested(id: string) {
  const cache = JSON.stringify({ fetchedAt: '2026-01-01T00:00:00.000Z', chat });
  sqlite
    .prepare(
      "UPDATE llm_providers SET models_cache = ?, last_status = 'connected', last_tested_at = 'x' WHERE id = ?",
    )
    .run(cache, id);
}

test('blank settings take the provider’s defaults', async () => {
  const first = await connections.create({
    providerKey: 'ollama',
    name: ' ',
    settings: { endpoint: ' ' },
    host: ' ',
  });
  expect(first).toMatchObject({
    name: 'Ollama',
    position: 0,
    enabled: true,
    lastStatus: 'disconnected',
    settings: { endpoint: 'http://127.0.0.1:11434' },
    host: null,
  });
  const second = await connections.create({ providerKey: 'openai', enabled: true });
  expect(second).toMatchObject({ position: 1, enabled: true, moderated: true, hasApiKey: false });
  expect(await connections.update(second.id, {})).toEqual(second);
  await expect(connections.update('nobody', {})).rejects.toThrow('LLM provider connection nobody not found.');
});

test('a key is stored encrypted and never sent to a page', async () => {
  const { id, ...created } = await connections.create({
    providerKey: 'openai',
    settings: { apiKey: ` ${KEY} ` },
  });
  expect(created.hasApiKey).toBe(true);
  expect(JSON.stringify([created, connections.list()])).not.toContain('apiKey":');
  expect(JSON.stringify(sqlite.prepare('SELECT * FROM llm_providers').all())).not.toContain(KEY);
  expect((await connections.accessTo(id)).secrets).toEqual({ apiKey: KEY });

  markTested(id);
  const kept = await connections.update(id, {
    settings: { organization: '', baseUrl: 'https://api.openai.com/v1/' },
  });
  expect(kept).toMatchObject({ hasApiKey: true, lastStatus: 'connected', modelsCache: { chat } });
  const again = await connections.update(id, { settings: { apiKey: KEY, defaultModel: 'other' } });
  expect(again).toMatchObject({ hasApiKey: true, lastStatus: 'connected' });
  const other = await connections.update(id, { settings: { apiKey: 'sk-2' } });
  expect(other).toMatchObject({
    hasApiKey: true,
    lastStatus: 'disconnected',
    modelsCache: null,
    lastTestedAt: null,
  });
  expect(await connections.update(id, { settings: { apiKey: '' } })).toMatchObject({ hasApiKey: false });
  expect((await connections.accessTo(id)).secrets).toEqual({});
});

test('a connection of a kind that this version does not have hides only itself', async () => {
  const old = await connections.create({ providerKey: 'ollama' });
  const { id } = await connections.create({ providerKey: 'openai' });
  sqlite.prepare("UPDATE llm_providers SET provider_key = 'telegraph' WHERE id = ?").run(old.id);
  expect(connections.list()).toMatchObject([{ id }]);
});

test('a key that cannot be decrypted counts as missing, but stays stored', async () => {
  const { id } = await connections.create({ providerKey: 'openai', settings: { apiKey: KEY } });
  const today = new LlmProvidersModel(db, locked);
  await today.checkKeys();
  expect(today.list()).toMatchObject([{ id, hasApiKey: false }]);
  await today.update(id, { settings: { defaultModel: 'other' } });
  expect((await connections.accessTo(id)).secrets).toEqual({ apiKey: KEY });
});

test('the password in an address is encrypted, and kept only for the same host', async () => {
  const address = {
    host: 'http://ann:pw@models.example',
    settings: { endpoint: 'http://ann:pw@models.example:1/' },
  };
  const { id, ...created } = await connections.create({ providerKey: 'ollama', ...address });
  expect(created).toMatchObject({
    host: 'http://models.example',
    settings: { endpoint: 'http://models.example:1/' },
  });
  const credentials = 'ann:pw';
  expect((await connections.accessTo(id)).secrets).toEqual({ credentials });
  await connections.update(id, { settings: { endpoint: 'http://models.example:1', model: 'm' } });
  expect((await connections.accessTo(id)).secrets).toEqual({ credentials });
  for (const endpoint of ['http://elsewhere.example:1', 'ann:pw@']) {
    await connections.update(id, { settings: { endpoint } });
    expect((await connections.accessTo(id)).secrets).toEqual({});
    expect(JSON.stringify(sqlite.prepare('SELECT * FROM llm_providers').all())).not.toContain('ann');
  }
});

test('traits that a run has detected are stored with the model', async () => {
  const { id } = await connections.create({ providerKey: 'lmstudio' });
  expect(connections.updateModelTraits(id, 'm', { family: 'f' })).toBeNull();
  markTested(id);
  connections.updateModelTraits(id, 'm', { family: 'f' });
  connections.updateModelTraits(id, 'm', { supportsTools: true });
  const learnt = connections.updateModelContextLength(id, 'm', 8192);
  expect(learnt?.modelsCache?.chat).toMatchObject([
    { id: 'm', traits: { family: 'f', supportsTools: true }, maxContextLength: 8192 },
  ]);
  expect(connections.updateModelContextLength(id, 'm', 8192)).toEqual(learnt);
  expect(connections.updateModelContextLength(id, 'm', 0)).toBeNull();
  expect(connections.updateModelContextLength(id, 'gone', 1)).toBeNull();
});

test('connections keep the writer’s order, and one with a damaged list of models is still listed', async () => {
  const [a, b, c] = await Promise.all(
    (['lmstudio', 'ollama', 'openai'] as const).map((providerKey) => connections.create({ providerKey })),
  );
  sqlite.prepare("UPDATE llm_providers SET models_cache = '[3]' WHERE id = ?").run(b!.id);
  const ordered = connections.reorder({ orderedIds: [b!.id, a!.id, 'nobody'] });
  expect(ordered.map(({ id, position }) => [id, position])).toEqual([
    [b!.id, 0],
    [a!.id, 1],
    [c!.id, 2],
  ]);
});

test('a model has one override and one availability record, which are deleted with the connection', async () => {
  const { id: providerId } = await connections.create({ providerKey: 'lmstudio' });
  const model = { providerId, modelId: 'm' };
  const overrides = new ModelOverridesModel(db);
  const availability = new ModelAvailabilityModel(db);
  const first = overrides.upsert({ ...model, overrides: { family: 'f', unknown: 1 } as object });
  expect(first.overrides).toEqual({ family: 'f' });
  expect(overrides.upsert(model)).toMatchObject({ id: first.id, createdAt: first.createdAt, overrides: {} });
  expect(() => overrides.upsert({ ...model, overrides: { reasoningWrapper: 'x' as 'none' } })).toThrow();
  availability.upsert({ ...model, enabled: true });
  availability.upsert({ providerId, modelId: 'a', enabled: false });
  expect(availability.list(providerId).map(({ modelId, enabled }) => [modelId, enabled])).toEqual([
    ['a', false],
    ['m', true],
  ]);
  expect(availability.remove({ providerId, modelId: 'gone' })).toEqual({ success: true });
  connections.remove(providerId);
  expect([...overrides.list(), ...availability.list()]).toEqual([]);
});
