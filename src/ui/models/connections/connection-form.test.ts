import { expect, test } from 'vitest';
import type { ProviderConnection, ProviderKey } from '#shared/records/models';
import {
  connectionToForm,
  formToPatch,
  mayChangeServer,
  missingFields,
  normalizeProviderEndpoint,
  splitHost,
} from './connection-form';

const connection = (
  providerKey: ProviderKey,
  more: Partial<ProviderConnection> = {},
): ProviderConnection => ({
  id: 'study',
  providerKey,
  name: 'Study',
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

test.each<[ProviderKey, string, string, string | null]>([
  ['lmstudio', '127.0.0.1', '1234', 'ws://127.0.0.1:1234/'],
  ['lmstudio', 'http://localhost', '1234', 'ws://localhost:1234/'],
  ['lmstudio', 'https://tower', '1234', 'wss://tower:1234/'],
  ['ollama', 'wss://127.0.0.1/api', '8443', 'https://127.0.0.1:8443/'],
  ['ollama', 'localhost:1234', '1234', 'http://localhost:1234/'],
  ['ollama', ' //tower ', ' 80 ', 'http://tower/'],
  ['ollama', 'my tower', '11434', null],
  ['ollama', 'tower', '99999', null],
  ['ollama', 'tower', '', null],
  ['ollama', 'http://', '11434', null],
])('%s at "%s" with port "%s" is %s', (providerKey, host, port, endpoint) => {
  expect(normalizeProviderEndpoint(providerKey, host, port)).toBe(endpoint);
});

test.each([
  ['localhost:1234', { host: 'localhost', port: '1234' }],
  ['http://192.168.1.5:8080/', { host: 'http://192.168.1.5', port: '8080' }],
  ['[::1]:99', { host: '[::1]', port: '99' }],
  [' tower ', { host: 'tower' }],
  ['http://tower', { host: 'http://tower' }],
])('the host "%s" is %j', (text, parts) => {
  expect(splitHost(text)).toEqual(parts);
});

test('a new connection shows its default address, which can be edited', () => {
  const ollama = connection('ollama');
  const form = connectionToForm(ollama);
  expect(form.values).toMatchObject({ host: 'http://127.0.0.1', port: '11434', model: '' });
  expect(formToPatch(ollama, form).settings?.endpoint).toBe('http://127.0.0.1:11434/');
  const moved = { ...form, values: { ...form.values, host: 'tower' } };
  expect(formToPatch(ollama, moved)).toMatchObject({
    host: 'tower',
    settings: { endpoint: 'http://tower:11434/' },
  });
  expect(mayChangeServer(ollama, moved)).toBe(true);
  const pasted = { ...form, values: { ...form.values, host: 'tower:99' } };
  expect(formToPatch(ollama, pasted).settings?.endpoint).toBe('http://tower:99/');
  expect(mayChangeServer(ollama, { ...form, values: { ...form.values, model: 'llama' } })).toBe(false);
});

test('a stored key is not shown, not sent again and does not count as missing; a new one is sent', () => {
  const openai = connection('openai', { hasApiKey: true });
  const form = connectionToForm(openai);
  expect(missingFields(openai, form)).toEqual([]);
  expect(formToPatch(openai, form).settings).not.toHaveProperty('apiKey');
  const removed = { ...form, values: { ...form.values, apiKey: '' } };
  expect(missingFields(openai, removed).map(({ key }) => key)).toEqual(['apiKey']);
  expect(formToPatch(openai, removed).settings).toHaveProperty('apiKey', '');
});
