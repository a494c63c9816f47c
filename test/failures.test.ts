/*
 * Checks that failures reach the writer in their language. A failure of a model goes through
 * `toUserFacingError` and then `translateFailure`, and the refusal of a character chat through the
 * latter alone. Since the texts are Ukrainian, three Latin letters in a row betray a sentence
 * without translation. The words of a service itself are the exception and must stay as they are.
 */
import { expect, test } from 'vitest';
import { PROVIDER_KEYS } from '#shared/records/models';
import { validateCharacterConversationTarget } from '../src/main/chat/character-chats';
import { toUserFacingError } from '../src/main/llm/errors/messages';
import {
  ANSWER_TOO_LONG,
  ANSWER_TRUNCATED,
  CONNECTION_LOST,
  forwardsTo,
  loadedWith,
  NOT_A_MODEL_SERVER,
  requestTooLong,
  ServiceError,
  TOO_MANY_CALLS,
  UNKNOWN_FORMAT,
} from '../src/main/llm/errors/service-error';
import { ALL_DISABLED, NO_CONNECTIONS } from '../src/main/llm/missing-settings';
import { loreEntriesTable } from '../src/main/storage/schema';
import { createTexts } from '../src/ui/i18n';
import { translateFailure } from '../src/ui/i18n/failures';
import { createTestDatabase } from './support/database';
import { insertSmallNovel } from './support/small-novel';

const ukrainian = createTexts('uk');
/**
 * These stay in Latin letters in a translated message too, so they are removed before the search
 * for untranslated words.
 */
const names = /LM Studio|Ollama|OpenAI|Anthropic|Google Gemini|http:\S+|HTTP 500|llama3/g;

test('every failure of a model has a translated message', () => {
  const thrown = [
    'fetch failed',
    'model not found',
    'out of memory',
    'timed out',
    ...[
      CONNECTION_LOST,
      ANSWER_TRUNCATED,
      NOT_A_MODEL_SERVER,
      UNKNOWN_FORMAT,
      ANSWER_TOO_LONG,
      forwardsTo('http://localhost'),
      `${requestTooLong('5000')} ${loadedWith(4096)}`,
      TOO_MANY_CALLS,
      'Ollama returned HTTP 500',
      'Ollama reports an error.',
      'LM Studio returned HTTP 500',
      'LM Studio streaming request failed.',
    ].map((words) => new ServiceError(words)),
  ];
  const places = [{ modelId: 'llama3', endpoint: 'http://127.0.0.1:11434' }, {}];
  const failures = PROVIDER_KEYS.flatMap((providerKey) =>
    places.flatMap((place) =>
      // Connections to local servers always have an address.
      thrown.map(
        (error) => toUserFacingError({ providerKey, endpoint: 'http://localhost', ...place, error }).message,
      ),
    ),
  );
  // The name in quotation marks is Cyrillic, since a Latin one would be taken for untranslated
  // text.
  const noText = 'The prompt "Їжак" has no text for this request.';
  for (const failure of [...failures, NO_CONNECTIONS, ALL_DISABLED, noText])
    expect(translateFailure(failure, ukrainian).replace(names, '')).not.toMatch(/[a-z]{3}/i);
});

test.each([
  ['is hidden from the AI', { aiVisibility: 'hidden' }],
  ['is archived', { state: 'archived' }],
  ['has become a place', { type: 'location' }],
  ['is one of another novel', { novelId: null }],
] as const)('a character that %s does not answer, and the reason is translated', (_, change) => {
  const { db, sqlite } = createTestDatabase();
  insertSmallNovel(db, {});
  // `change` is spread last and overrides a field, so each case differs from a plain character of
  // the novel in one respect.
  const character = { novelId: 'novel', name: 'Ann', type: 'character', ...change } as const;
  const { id } = db.insert(loreEntriesTable).values(character).returning().get();
  // `names` is not removed here, so even a message that contained `Ann` would fail.
  const isTranslated = (error: Error) => !/[a-z]{3}/i.test(translateFailure(error.message, ukrainian));
  expect(() =>
    validateCharacterConversationTarget(db, { novelId: 'novel', characterLoreEntryId: id }),
  ).toThrow(expect.toSatisfy(isTranslated));
  sqlite.close();
});

test('the message of a service is shown untranslated', () => {
  const error = new ServiceError('Incorrect API key provided.');
  const { message } = toUserFacingError({ providerKey: 'openai', error });
  expect(translateFailure(message, ukrainian)).toMatch(/^Запит до OpenAI .* Incorrect API key provided\.$/);
  // A sentence without translation comes back unchanged.
  expect(translateFailure('Nobody knows this sentence.', ukrainian)).toBe('Nobody knows this sentence.');
});
