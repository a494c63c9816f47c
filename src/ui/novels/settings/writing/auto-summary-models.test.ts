/*
 * Checks the order, names and default marks of the models offered for automatic summaries, using
 * small connections that differ only in what matters here.
 */
import { expect, test } from 'vitest';
import type { ProviderConnection } from '#shared/records/models';
import { autoSummaryModels } from './auto-summary-models';

/**
 * `rest` comes last, so a test can override any field, such as `enabled`.
 */
const connection = (id: string, position: number, rest: Partial<ProviderConnection> = {}) =>
  ({
    id,
    position,
    name: id,
    providerKey: 'ollama',
    enabled: true,
    settings: {},
    ...rest,
  }) as ProviderConnection;
/**
 * The added "!" shows whether a name came from the cache or from an id.
 */
const cache = (...ids: string[]) => ({
  fetchedAt: '',
  chat: ids.map((id) => ({ id, name: `${id}!`, traits: {} })),
});

test('offers what each connection runs by default, then the models that are switched on', () => {
  const models = autoSummaryModels({
    connections: [
      connection('late', 2, { modelsCache: cache('first', 'on', 'off') }),
      connection('named', 1, { settings: { model: 'own' }, modelsCache: cache('own', 'on') }),
      connection('bare', 3),
      connection('asleep', 0, { enabled: false, modelsCache: cache('on') }),
    ],
    availabilityMap: { 'late:first': true, 'late:on': true, 'late:off': false, 'named:own': true },
  });
  // The disabled connection is missing despite its position 0, and `late:first` appears once
  // although it is also switched on.
  expect(models.map(({ key, modelName, isProviderDefault }) => [key, modelName, isProviderDefault])).toEqual([
    ['named:own', 'own', true],
    ['late:first', 'first!', true],
    ['late:on', 'on!', false],
    ['bare:', null, true],
  ]);
});
