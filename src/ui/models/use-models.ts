import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { ModelTraits, ProviderConnection } from '#shared/records/models';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { useChanges } from '../kit/records/pending-changes';
import {
  type ByModel,
  buildModelOptions,
  type ModelChoice,
  modelOptionKey,
  resolveModelOption,
  toAvailabilityMap,
} from './model-options';

/** The query key for connections and models. `ModelChangeRefresher` invalidates it. */
export const MODELS_QUERY_KEY = 'llmProviders';

export interface LoadedModels {
  connections: ProviderConnection[];
  availabilityMap: ByModel<boolean>;
  overrideMap: ByModel<ModelTraits>;
}

async function readModels(): Promise<LoadedModels> {
  const [connections, availability, overrides] = await Promise.all([
    bridge.llmProviders.list(),
    bridge.llmProviderModelAvailability.list(),
    bridge.llmProviderModelOverrides.list(),
  ]);
  return {
    connections: connections.data,
    availabilityMap: toAvailabilityMap(availability.data),
    overrideMap: Object.fromEntries(
      overrides.data.map(({ providerId, modelId, overrides }) => [
        modelOptionKey({ connectionId: providerId, modelId }),
        overrides,
      ]),
    ),
  };
}

const noModels: LoadedModels = { connections: [], availabilityMap: {}, overrideMap: {} };

/** Options by loaded data. They are shared, because a page has many controls that need them. */
const optionsCache = new WeakMap<LoadedModels, ReturnType<typeof buildModelOptions>>();

function optionsFor(models: LoadedModels) {
  const built = optionsCache.get(models) ?? buildModelOptions(models);
  optionsCache.set(models, built);
  return built;
}

export function useLoadedModels(options: { refetchInterval?: number } = {}) {
  const select = useChanges<LoadedModels>(MODELS_QUERY_KEY);
  return useQuery({ queryKey: [MODELS_QUERY_KEY], queryFn: readModels, select, ...options });
}

/** The connections and all models that can be chosen, kept up to date. */
export function useModels() {
  const { data = noModels, isLoading, error, refetch } = useLoadedModels();
  const { enabledConnections, options } = optionsFor(data);
  const modelError = error ? messageOf(error) : undefined;
  return useMemo(
    () => ({
      connections: data.connections,
      enabledConnections,
      availabilityMap: data.availabilityMap,
      overrideMap: data.overrideMap,
      modelOptions: options,
      isModelLoading: isLoading,
      modelError,
      /** Loads the list again, for example when a menu opens after a failure. */
      refreshModels: refetch,
    }),
    [data, enabledConnections, options, isLoading, modelError, refetch],
  );
}

/** Calls `resolveModelOption` only when a part of the choice has changed. */
export function useResolvedModelOption(choice: ModelChoice) {
  const { preferredModel, promptDefaultOption, modelOptions, activeConnection } = choice;
  // biome-ignore lint/correctness/useExhaustiveDependencies: `choice` is a new object on every render
  return useMemo(
    () => resolveModelOption(choice),
    [preferredModel, promptDefaultOption, modelOptions, activeConnection],
  );
}
