/*
 * Checks the path from a thrown value to the message that the writer reads. The first table runs
 * errors of many shapes through the conversion and compares kind, wording and origin. Two tests
 * then cover the removal of keys from the finished message, and the last table covers how a
 * service's answer is reduced to its error text.
 */
import { expect, test } from 'vitest';
import type { LlmErrorKind } from '#shared/errors';
import type { ProviderKey } from '#shared/records/models';
import { toLmStudioError } from '../services/lmstudio/errors';
import { toUserFacingError } from './messages';
import { errorTextOf, ServiceError } from './service-error';

/**
 * The code sits two levels down, in an error inside the AggregateError that is the cause, as when
 * a connection fails on several addresses.
 */
const refused = new TypeError('fetch failed', {
  cause: new AggregateError([Object.assign(new Error('no'), { code: 'ECONNREFUSED' })]),
});
/**
 * A cycle of causes: code that follows them without remembering what it has seen would never end
 * here.
 */
const ownCause = new Error('Request timed out.');
ownCause.cause = ownCause;

/**
 * The message is spread over two lines between colour codes and border characters, so its phrases
 * match only after all of that is removed.
 */
const frame = [
  '┌──────────────────────────┐',
  '│                          │',
  ' \u001b[91m Not enough room for the \u001b[0m',
  '   model: insufficient system resources  ',
  ' </>  STACK TRACE',
  '   at load (model.js:1)',
  '└──────────────────────────┘',
].join('\n');
/**
 * A property defined this way is not enumerable, so it is found only when it is read by name, not
 * by listing the error's keys.
 */
const framed = Object.defineProperty(new Error('Failed'), 'lmstudioRawError', {
  value: 'Model loading was stopped.\n  Requires 9 GB.\n\n</> STACK TRACE\n at x',
});

test.each<[string, ProviderKey, unknown, LlmErrorKind, string]>([
  [
    'a server that is off',
    'ollama',
    refused,
    'provider_unreachable',
    'Ollama is not reachable at http://here. Start Ollama or check the endpoint in LLM Providers.',
  ],
  [
    'a server with an invalid certificate',
    'openai',
    new TypeError('fetch failed', {
      cause: Object.assign(new Error('self-signed certificate'), { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' }),
    }),
    'unknown',
    'The certificate of the server is not valid: self-signed certificate',
  ],
  [
    'an unknown host name',
    'lmstudio',
    toLmStudioError(Object.assign(new Error('getaddrinfo EAI_AGAIN here'), { syscall: 'getaddrinfo' })),
    'provider_unreachable',
    'LM Studio is not reachable at http://here. Start the local server or check the endpoint in LLM Providers.',
  ],
  [
    'a missing model, with the service’s own message',
    'openai',
    new ServiceError('The model "x" does not exist.'),
    'model_missing',
    'The selected model is no longer available on OpenAI. Pick another model or reload it in the provider. The model "x" does not exist.',
  ],
  [
    'an error that is its own cause',
    'gemini',
    ownCause,
    'timeout',
    'Google Gemini did not respond in time while using "m". Retry the request or check the provider.',
  ],
  [
    'an error in a drawn frame',
    'lmstudio',
    new Error(frame),
    'model_load_failed',
    'Not enough room for the model: insufficient system resources',
  ],
  [
    'the raw error behind a frame',
    'lmstudio',
    new Error('Failed to load model', { cause: framed }),
    'model_load_failed',
    'Model loading was stopped. Requires 9 GB.',
  ],
  [
    'a server that is still loading its model',
    'openai',
    { status: 503, error: { message: 'Loading model' } },
    'unknown',
    'AI generation failed on OpenAI. Check the provider and try again. Loading model',
  ],
  [
    'too little memory comes before "unloaded"',
    'ollama',
    'Model has been unloaded: out of memory',
    'model_load_failed',
    'Ollama could not load "m". This usually means the model was removed, crashed, or the machine ran out of memory.',
  ],
])('%s', (_, providerKey, error, kind, message) => {
  const readable = toUserFacingError({ error, providerKey, modelId: 'm', endpoint: 'http://here' });
  expect(readable).toMatchObject({ message, kind, providerKey, modelId: 'm', endpoint: 'http://here' });
  // A second conversion must return the same object, even under another provider, so that an outer
  // handler cannot replace the first origin.
  expect(toUserFacingError({ error: readable, providerKey: 'openai' })).toBe(readable);
});

test('the key is removed from the messages of a service', () => {
  // The key appears twice: half masked by the service, which no search for the whole key would
  // find, and in full. The line breaks become spaces.
  const original = 'Incorrect API key provided: sk-te***************-key.\nThe key sk-test-key\nis wrong.';
  const { message } = toUserFacingError({
    error: new ServiceError(original),
    providerKey: 'openai',
    secrets: { apiKey: 'sk-test-key' },
  });
  expect(message).toBe(
    'AI generation failed on OpenAI. Check the provider and try again. Incorrect API key provided: •••. The key ••• is wrong.',
  );
});

test('a short word as key is not removed from the middle of other words', () => {
  // The key "other" is also the end of "another", both in the service's text and in the advice
  // added for a missing model. Only the separate word may be replaced.
  const error = new ServiceError('Model not found, another is needed: key other');
  const { message } = toUserFacingError({ error, providerKey: 'openai', secrets: { apiKey: 'other' } });
  expect(message).toContain('Pick another model');
  expect(message).toContain('another is needed: key •••');
});

// Text and objects are both accepted, and a page of HTML gives undefined, with or without a status
// in front, so that no markup reaches the writer.
test.each<[unknown, string | undefined]>([
  ['{"error":{"message":"No credit.","code":1}}', 'No credit.'],
  [{ error: 'model not found' }, 'model not found'],
  [' Bad gateway ', 'Bad gateway'],
  ['<html><body>Login</body></html>', undefined],
  ['502 <html><h1>Bad Gateway</h1></html>', undefined],
  ['', undefined],
])('the error text of %j is %j', (answer, text) => {
  expect(errorTextOf(answer)).toBe(text);
});
