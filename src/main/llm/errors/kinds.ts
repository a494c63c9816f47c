/*
 * Sorts an error into a kind by searching its texts for known phrases. The texts are first brought
 * to one plain, lower-case form, then the table is tried from top to bottom. Its order therefore
 * decides when an error fits several kinds.
 */
import type { LlmErrorKind } from '#shared/errors';
import { collectErrorTexts, onOneLine, stripAnsiColors } from './texts';

/** Phrases in error messages, by the kind of error. The first match counts. */
const PHRASES: [LlmErrorKind, string[]][] = [
  [
    'model_load_failed',
    [
      'failed to load model',
      'could not load model',
      'error loading model',
      'model loading was stopped',
      'out of memory',
      'not enough memory',
      'insufficient memory',
      'insufficient system resources',
      'cuda out of memory',
      'insufficient vram',
      'vram',
      'ran out of memory',
      'would likely overload your system',
      'model crashed',
      'crashed while loading',
      'failed to initialize model',
    ],
  ],
  [
    'model_missing',
    [
      'model not found',
      'unknown model',
      'no such model',
      'model has been unloaded',
      'model might have already been unloaded',
      'instance reference',
      'does not exist',
      'not available on this provider',
      'not found, try pulling it first',
    ],
  ],
  ['timeout', ['timeout', 'timed out', 'deadline exceeded', 'request took too long']],
  [
    'provider_unreachable',
    [
      'econnrefused',
      'connection refused',
      'econnreset',
      'connection reset',
      'socket hang up',
      'fetch failed',
      'failed to fetch',
      'connect enoent',
      'connect enotfound',
      'connect ehostunreach',
      'connect enetunreach',
      'websocket closed',
      'unable to connect',
      'could not connect',
      'network error',
    ],
  ],
];

export function classifyProviderError(error: unknown): LlmErrorKind {
  // Phrases in the table must be lower case and on one line, or they can never match. In return, a
  // message that is coloured or broken across lines is still recognised.
  const texts = collectErrorTexts(error).map((text) => onOneLine(stripAnsiColors(text)).toLowerCase());
  const isSaid = (phrase: string) => texts.some((text) => text.includes(phrase));
  // The search goes by kind first and by text second: "Model has been unloaded: out of memory"
  // fits two kinds and becomes model_load_failed, because that entry stands before model_missing.
  return PHRASES.find(([, phrases]) => phrases.some(isSaid))?.[0] ?? 'unknown';
}
