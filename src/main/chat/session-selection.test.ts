/*
 * Checks how the selection store falls back when prompts or models are absent, and when it reports
 * a change. Each test gets a fresh test database and a new store. Prompts are rows in that
 * database, while connections are plain objects behind a stubbed `list`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DEFAULT_LIBRARY_PROMPTS } from '#shared/prompts/default-prompt';
import { createTestDatabase } from '../../../test/support/database';
import type { LlmProvidersModel } from '../llm/connections';
import { ModelAvailabilityModel } from '../llm/stored-models';
import { promptLibraryTable, promptsTable } from '../storage/schema';
import { ChatSessionSelectionStore } from './session-selection';

let handles: ReturnType<typeof createTestDatabase>;
/**
 * The stub returns this array at each call, so a test can add or change connections after the
 * store has been built.
 */
let connections: object[];
const onSelectionUpdated = vi.fn();
let store: ChatSessionSelectionStore;

beforeEach(() => {
  onSelectionUpdated.mockClear();
  handles = createTestDatabase();
  connections = [];
  store = new ChatSessionSelectionStore(handles.db, {
    llmProvidersModel: { list: () => connections } as unknown as LlmProvidersModel,
    modelAvailabilityModel: new ModelAvailabilityModel(handles.db),
    onSelectionUpdated,
  });
});
afterEach(() => handles.sqlite.close());

const connect = (id: string, model: string, enabled = true) =>
  connections.push({ id, providerKey: 'lmstudio', enabled, settings: { model } });

const noSelection = { promptId: null, modelConfig: null, reasoningEffort: null };

function addPrompt(id: string, libraryPromptId?: string) {
  const { db } = handles;
  // The library row goes in before the prompt that names it. Two prompts may share one library id,
  // so a second insert of that row is ignored.
  if (libraryPromptId) {
    const library = { id: libraryPromptId, libraryId: libraryPromptId, name: id };
    db.insert(promptLibraryTable).values(library).onConflictDoNothing().run();
  }
  db.insert(promptsTable).values({ id, name: id, type: 'chat', libraryPromptId }).run();
}

test('without prompts and models nothing is selected and no event is sent', async () => {
  expect(await store.getSelection()).toEqual(noSelection);
  expect(onSelectionUpdated).not.toHaveBeenCalled();
});

test('a prompt or model that is no longer available is replaced by the default, with one event', async () => {
  addPrompt('z');
  addPrompt('standard', DEFAULT_LIBRARY_PROMPTS.chat);
  addPrompt('standard (Copy)', DEFAULT_LIBRARY_PROMPTS.chat);
  connect('one', 'a');
  connect('two', 'b');
  const modelConfig = { connectionId: 'two', modelId: 'b' };
  // 'z' is a valid choice at first. The next call names an unknown prompt and must land on
  // 'standard', neither staying with 'z' nor taking the copy that has the same library id. It
  // leaves out the reasoning effort, which must stay 'high'.
  await store.setSelection({ promptId: 'z', modelConfig, reasoningEffort: 'high' });
  expect(await store.setSelection({ promptId: 'lost', modelConfig })).toEqual({
    promptId: 'standard',
    modelConfig,
    reasoningEffort: 'high',
  });

  // Disabling the second connection makes the selected model 'b' unavailable, which leaves 'a' of
  // the first.
  Object.assign(connections[1]!, { enabled: false });
  // Forgets the events of the setup above, so that the count below covers only the revalidation
  // and the read after it.
  onSelectionUpdated.mockClear();
  await store.revalidate();
  await store.getSelection();
  const moved = {
    promptId: 'standard',
    modelConfig: { connectionId: 'one', modelId: 'a' },
    reasoningEffort: 'high',
  };
  // The exact list of calls shows that `getSelection` sends no second event for the same change.
  expect(onSelectionUpdated.mock.calls).toEqual([[moved]]);
  // An explicit null clears the effort, unlike a field that is left out.
  expect(await store.setSelection({ ...moved, reasoningEffort: null })).toMatchObject({
    reasoningEffort: null,
  });
});

test('a connection without a default model offers the first enabled one', async () => {
  const { sqlite } = handles;
  // The connection added below lives only in memory. This row gives the database a provider with
  // the same id, which the availability entry names.
  sqlite.exec("insert into llm_providers (id, provider_key, name) values ('one', 'lmstudio', 'One')");
  connect('one', '');
  Object.assign(connections[0]!, { modelsCache: { chat: [{ id: 'a' }, { id: 'b' }] } });
  // Cached models alone are not offered: neither 'a' nor 'b' has been enabled yet.
  expect(await store.getSelection()).toEqual(noSelection);
  // Only 'b' is enabled, so it is chosen although 'a' comes first in the cache.
  new ModelAvailabilityModel(handles.db).upsert({ providerId: 'one', modelId: 'b', enabled: true });
  expect((await store.getSelection()).modelConfig).toEqual({ connectionId: 'one', modelId: 'b' });
});
