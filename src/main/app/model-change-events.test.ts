/*
 * Checks which events follow from real writes to connections, models and prompts in a test
 * database. Each write reaches broadcastModelChanges through watchRecords, and both the broadcast
 * payloads and the chat's new selections land in one shared array. The steps build on each other's
 * records, so their order matters.
 */
import { expect, test } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { ChatSessionSelectionStore } from '../chat/session-selection';
import { LlmProvidersModel } from '../llm/connections';
import { ModelAvailabilityModel, ModelOverridesModel } from '../llm/stored-models';
import { PromptsModel } from '../prompts/prompts';
import { watchRecords } from '../records/watch-records';
import { UndoHistoryModel } from '../story/undo/undo-log';
import { broadcastModelChanges } from './model-change-events';

test('changes of connections, models and prompts are sent to all windows, and the chat selects another model if its own is gone', async () => {
  const { db, sqlite } = createTestDatabase();
  const events: unknown[] = [];
  // The array is emptied before each change, so events of writes made outside this helper are
  // dropped if they have already arrived. The copy keeps a result intact when the next call
  // empties the array.
  const news = async (change: () => unknown) => {
    events.length = 0;
    await change();
    return [...events];
  };
  const plain = { seal: async (text: string) => text, open: async (text: string) => text };
  const connections = new LlmProvidersModel(db, plain);
  const availability = new ModelAvailabilityModel(db);
  const overrides = new ModelOverridesModel(db);
  const prompts = new PromptsModel(db, new UndoHistoryModel(db));
  const chatSelection = new ChatSessionSelectionStore(db, {
    llmProvidersModel: connections,
    modelAvailabilityModel: availability,
    // A selection is stored as a pair and a broadcast as an object, so the expectations can tell
    // them apart.
    onSelectionUpdated: ({ modelConfig, promptId }) => events.push([modelConfig?.modelId, promptId]),
  });
  watchRecords(sqlite, (changes) =>
    broadcastModelChanges(changes, (_event, payload) => events.push(payload), chatSelection),
  );

  const add = () => connections.create({ providerKey: 'ollama', enabled: true });
  expect(await news(add)).toMatchObject([{ reason: 'created' }]);
  await add();
  const [one, two] = connections.list().map(({ id }) => id) as [string, string];
  const ofOne = { providerId: one, modelId: 'a' };

  expect(await news(() => connections.update(one, { name: 'Attic' }))).toEqual([
    { reason: 'updated', providerId: one },
  ]);
  // Both connections move, but their events carry no id and are therefore equal, so only one is
  // sent.
  expect(await news(() => connections.reorder({ orderedIds: [two, one] }))).toEqual([
    { reason: 'reordered' },
  ]);
  // This makes model 'a' known to the first connection. The chat selects it only once it is
  // enabled below.
  const modelsCache = { fetchedAt: '', chat: [{ id: 'a', name: 'A' }] };
  const tested = await connections.accessTo(one);
  const storeOutcome = () =>
    connections.storeOutcome(tested, { lastStatus: 'connected', lastTestedAt: '2026-01-01', modelsCache });
  expect(await news(storeOutcome)).toEqual([{ reason: 'tested', providerId: one }]);
  expect(await news(() => overrides.upsert({ ...ofOne, overrides: {} }))).toEqual([
    { reason: 'model-overrides', providerId: one },
  ]);
  expect(await news(() => availability.upsert({ ...ofOne, enabled: true }))).toEqual([
    { reason: 'model-availability', providerId: one },
    ['a', null],
  ]);

  // The prompt is created outside the helper because the expectation needs its id. The change is
  // reported later, so an empty change still collects it. A prompt causes no broadcast, only a new
  // selection.
  const prompt = prompts.create({ name: 'Plot', type: 'chat' });
  expect(await news(() => {})).toEqual([['a', prompt.id]]);
  expect(await news(() => prompts.remove(prompt.id))).toEqual([['a', null]]);
  // The other connection has no models, so the chat is left without one.
  expect(await news(() => connections.remove(one))).toEqual([
    { reason: 'deleted', providerId: one },
    [undefined, null],
  ]);
});
