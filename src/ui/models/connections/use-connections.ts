import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { isGone } from '#shared/errors';
import { missingSettingOf } from '#shared/models/settings';
import type { ProviderConnection, ProviderKey } from '#shared/records/models';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { usePendingWork } from '../../kit/pending-work';
import { modelOptionKey } from '../model-options';
import { type KnownModels, modelQueries, useModels } from '../use-models';
import type { ShownStatus } from './connection-labels';

/** What only this page knows of a connection: the test that runs, and how the last one went wrong. */
interface Trial {
  isRunning?: boolean;
  failure?: string | null;
}

/** The writer's connections with all that can be done to them. Each failure is told. */
export function useConnections() {
  const models = useModels();
  const translate = useTranslate();
  const notify = useNotify();
  const client = useQueryClient();
  const track = usePendingWork('llm-providers');
  const [trials, setTrials] = useState<Record<string, Trial>>({});
  const setTrial = (id: string, trial: Trial) => setTrials((others) => ({ ...others, [id]: trial }));

  const text = (name: string, context?: string) =>
    translate(`ai.providers.dialog.notifications.${name}`, { context });
  const tell = (name: string, milliseconds: number) =>
    notify(text(name), { type: 'info', autoHideDuration: milliseconds });
  const tellFailure = (name: string, error: unknown) => {
    console.error(text(name), error);
    notify(text(name), { type: 'error' });
  };
  /** What was just done shows at once; the program's own news follow. */
  const show = (change: (known: KnownModels) => Partial<KnownModels>) => {
    const queryKey = [modelQueries];
    // An answer that is still under way does not know of it.
    client.cancelQueries({ queryKey });
    client.setQueryData<KnownModels>(queryKey, (known) => known && { ...known, ...change(known) });
  };

  async function add(providerKey: ProviderKey): Promise<string | null> {
    try {
      const { data } = await track(bridge.llmProviders.create({ providerKey }));
      show(({ connections }) => ({ connections: [...connections.filter(({ id }) => id !== data.id), data] }));
      tell('createSuccess', 2000);
      return data.id;
    } catch (error) {
      tellFailure('createError', error);
      return null;
    }
  }

  async function remove(id: string) {
    try {
      await track(bridge.llmProviders.remove(id));
      show(({ connections }) => ({ connections: connections.filter((connection) => connection.id !== id) }));
      tell('deleteSuccess', 2000);
    } catch (error) {
      tellFailure('deleteError', error);
    }
  }

  async function reorder(connections: ProviderConnection[]) {
    show(() => ({ connections }));
    try {
      await track(bridge.llmProviders.reorder(connections.map(({ id }) => id)));
    } catch (error) {
      tellFailure('reorderError', error);
    }
  }

  /** With the settings that the writer sees, so they are saved first. */
  async function test(id: string, save: () => Promise<void>) {
    setTrial(id, { isRunning: true });
    try {
      await save();
    } catch {
      setTrial(id, {});
      notify(text('testRequiresSave', 'action_instruction'), { type: 'error' });
      return;
    }
    try {
      await bridge.llmProviders.test(id);
      await models.refreshModels();
      setTrial(id, {});
      tell('testSuccess', 2500);
    } catch (error) {
      // The writer has deleted it meanwhile.
      if (isGone(error)) return;
      refuse(id, messageOf(error) || text('testErrorFallback'));
    }
  }

  /** A connection that cannot be tested, or whose test has failed. */
  function refuse(id: string, failure: string, notice = failure) {
    setTrial(id, { failure });
    notify(notice, { type: 'warning' });
  }

  async function switchModel(providerId: string, modelId: string, enabled: boolean) {
    const key = modelOptionKey({ connectionId: providerId, modelId });
    const showAs = (isEnabled?: boolean) =>
      show(({ availabilityMap: { [key]: _, ...others } }) => ({
        availabilityMap: isEnabled === undefined ? others : { ...others, [key]: isEnabled },
      }));
    const before = models.availabilityMap[key];
    showAs(enabled);
    try {
      await track(bridge.llmProviderModelAvailability.upsert({ providerId, modelId, enabled }));
    } catch (error) {
      showAs(before);
      tellFailure('modelAvailabilityError', error);
    }
  }

  async function forgetModel(providerId: string, modelId: string) {
    const model = { providerId, modelId };
    try {
      await Promise.all([
        track(bridge.llmProviderModelAvailability.remove(model)),
        track(bridge.llmProviderModelOverrides.remove(model)),
      ]);
    } catch (error) {
      tellFailure('removeMissingModelError', error);
    }
    await models.refreshModels();
  }

  const statusOf = ({ id, lastStatus }: ProviderConnection): ShownStatus => {
    const { isRunning, failure } = trials[id] ?? {};
    if (isRunning) return 'testing';
    if (failure) return 'error';
    // The writer has seen the failure and put it aside.
    return failure === null && lastStatus === 'error' ? 'disconnected' : lastStatus;
  };
  return {
    ...models,
    statusOf,
    failureOf: (id: string) => trials[id]?.failure,
    dismissFailure: (id: string) => setTrial(id, { failure: null }),
    /** It was about other settings than those that the writer enters now. */
    forgetFailure: (id: string) => trials[id]?.failure && setTrial(id, {}),
    add,
    remove,
    reorder,
    test,
    refuse,
    switchModel,
    forgetModel,
  };
}

/** For whoever leaves without a test. How it went shows in the state of the connection. */
export async function testUntested() {
  const { data: connections } = await bridge.llmProviders.list();
  for (const connection of connections)
    if (connection.enabled && !connection.lastTestedAt && !missingSettingOf(connection))
      void bridge.llmProviders.test(connection.id).catch(() => undefined);
}

export type Connections = ReturnType<typeof useConnections>;
