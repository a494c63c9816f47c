import { expect, test } from 'vitest';
import { normalizeEndpoint, splitAddress } from './addresses';

test.each([
  ['http://localhost:1234/v1', 'ws://localhost:1234', 'http://localhost:1234'],
  ['wss://models.example/x/#top', 'wss://models.example/x', 'https://models.example/x'],
  ['localhost:1234', 'ws://localhost:1234', 'http://localhost:1234'],
  [
    'https://models.example/v1/chat?a=1',
    'wss://models.example/v1/chat?a=1',
    'https://models.example/v1/chat?a=1',
  ],
])('%s is %s for a socket and %s for a request', (text, socket, request) => {
  expect(normalizeEndpoint(text, 'ws')).toBe(socket);
  expect(normalizeEndpoint(text, 'http')).toBe(request);
});

test('a text that is no address fails', () => {
  expect(() => normalizeEndpoint('http://', 'ws')).toThrow('Invalid URL');
});

test.each([
  ['https://ann:s%23cret@models.example/v1', 'https://models.example/v1', 'ann:s#cret'],
  ['ann:p@ss@models.example:80', 'models.example:80', 'ann:p@ss'],
  ['http://models.example/a@b', 'http://models.example/a@b', undefined],
])('%s is shown as %s', (text, address, credentials) => {
  expect(splitAddress(text)).toEqual({ address, credentials });
});
