import { useState } from 'react';
import { useNotify } from 'react-admin';
import { isGone } from '#shared/errors';
import { providerDefinitions } from '#shared/models/providers';
import { missingSettingOf } from '#shared/models/settings';
import type { ProviderConnection, ProviderKey } from '#shared/records/models';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import {
  type Change,
  newRow,
  ordered,
  useChange,
  useCreation,
  withNew,
  without,
} from '../../kit/records/pending-changes';
import { modelOptionKey } from '../model-options';
import { type LoadedModels, MODELS_QUERY_KEY, useModels } from '../use-models';
import type { ShownStatus } from './connection-labels';

/** The state of a connection's test on this page. `failure` is null after the writer has dismissed it. */
interface TestState {
  isRunning?: boolean;
  failure?: string | null;
}

const inConnections =
  (change: Change<ProviderConnection[]>): Change<LoadedModels> =>
  (models) => ({ ...models, connections: change(models.connections) });

/** The connections with all actions on them. Every failure is shown to the writer. */
export function useConnections() {
  const models = useModels();
  const notify = useNotify();
  const changeModels = useChange<LoadedModels>(MODELS_QUERY_KEY);
  const createConnection = useCreation<LoadedModels>(MODELS_QUERY_KEY);
  const [testStates, setTestStates] = useState<Record<string, TestState>>({});
  const setTestState = (id: string, state: TestState) =>
    setTestStates((others) => ({ ...others, [id]: state }));

  const text = useTexts('ai.providers.dialog.notifications');
  const notifySuccess = (name: string) => notify(text(name), { type: 'info', autoHideDuration: 2000 });
  const notifyFailure = (name: string) => (error: unknown) => {
    console.error(text(name), error);
    notify(text(name), { type: 'error' });
  };
  /** Adds a connection with the default settings of its kind. `select` is called with its id. */
  function add(providerKey: ProviderKey, select: (id: string) => void) {
    const defaults = providerDefinitions[providerKey];
    const connection: ProviderConnection = {
      ...newRow(),
      providerKey,
      name: defaults.defaultName,
      position: models.connections.length,
      enabled: defaults.defaultEnabled,
      enableStreaming: defaults.defaultStreaming,
      moderated: defaults.defaultModerated,
      settings: defaults.defaultSettings,
      hasApiKey: false,
      lastStatus: 'disconnected',
      lastTestedAt: null,
    };
    createConnection({
      show: inConnections(withNew(connection)),
      request: () => bridge.llmProviders.create({ id: connection.id, providerKey }),
      draw: () => select(connection.id),
      onStored: () => notifySuccess('createSuccess'),
      onFailure: notifyFailure('createError'),
    });
  }

  const remove = (id: string) =>
    changeModels(inConnections(without(id)), () => bridge.llmProviders.remove(id)).then(
      () => notifySuccess('deleteSuccess'),
      notifyFailure('deleteError'),
    );

  function reorder(connections: ProviderConnection[]) {
    const ids = connections.map(({ id }) => id);
    changeModels(inConnections(ordered(ids)), () => bridge.llmProviders.reorder(ids)).catch(
      notifyFailure('reorderError'),
    );
  }

  /** Tests a connection. The settings are saved first, because the program tests the saved ones. */
  async function test(id: string, save: () => Promise<void>) {
    setTestState(id, { isRunning: true });
    try {
      await save();
    } catch {
      setTestState(id, {});
      notify(text('testRequiresSave_action_instruction'), { type: 'error' });
      return;
    }
    try {
      await bridge.llmProviders.test(id);
      await models.refreshModels();
      setTestState(id, {});
      notifySuccess('testSuccess');
    } catch (error) {
      // The writer has deleted the connection during the test.
      if (isGone(error)) return;
      showFailure(id, messageOf(error) || text('testErrorFallback'));
    }
  }

  /** Shows why a connection cannot be tested, or why its test has failed. */
  function showFailure(id: string, failure: string, notice = failure) {
    setTestState(id, { failure });
    notify(notice, { type: 'warning' });
  }

  async function switchModel(providerId: string, modelId: string, enabled: boolean) {
    const key = modelOptionKey({ connectionId: providerId, modelId });
    const show = (models: LoadedModels) => ({
      ...models,
      availabilityMap: { ...models.availabilityMap, [key]: enabled },
    });
    await changeModels(show, () =>
      bridge.llmProviderModelAvailability.upsert({ providerId, modelId, enabled }),
    ).catch(notifyFailure('modelAvailabilityError'));
  }

  async function forgetModel(providerId: string, modelId: string) {
    const model = { providerId, modelId };
    await Promise.all([
      bridge.llmProviderModelAvailability.remove(model),
      bridge.llmProviderModelOverrides.remove(model),
    ]).catch(notifyFailure('removeMissingModelError'));
    await models.refreshModels();
  }

  const statusOf = ({ id, lastStatus }: ProviderConnection): ShownStatus => {
    const { isRunning, failure } = testStates[id] ?? {};
    if (isRunning) return 'testing';
    if (failure) return 'error';
    // A failure that the writer has dismissed is not shown as an error any more.
    return failure === null && lastStatus === 'error' ? 'disconnected' : lastStatus;
  };
  return {
    ...models,
    statusOf,
    failureOf: (id: string) => testStates[id]?.failure,
    dismissFailure: (id: string) => setTestState(id, { failure: null }),
    /** Removes the failure after the settings have changed, because it no longer applies. */
    forgetFailure: (id: string) => testStates[id]?.failure && setTestState(id, {}),
    add,
    remove,
    reorder,
    test,
    showFailure,
    switchModel,
    forgetModel,
  };
}

/** Tests new connections when the writer closes the dialog without testing them. Results appear as their status. */
export async function testNewConnections() {
  const { data: connections } = await bridge.llmProviders.list();
  for (const connection of connections)
    if (connection.enabled && !connection.lastTestedAt && !missingSettingOf(connection))
      void bridge.llmProviders.test(connection.id).catch(() => undefined);
}

export type Connections = ReturnType<typeof useConnections>;
