import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { ModelTraits, ProviderConnection } from '#shared/records/models';
import { bridge } from '../shell/bridge';
import { messageOf } from '../shell/errors';
import {
  buildModelOptions,
  type ModelChoice,
  modelOptionKey,
  type OfModels,
  resolveModelOption,
  toAvailabilityMap,
} from './model-options';

/** Begins the key of every question about connections and their models; `ModelChangeRefresher` asks them anew. */
export const modelQueries = 'llmProviders';

const readConnections = async () => (await bridge.llmProviders.list()).data;

async function readModels() {
  const [connections, availability, overrides] = await Promise.all([
    readConnections(),
    bridge.llmProviderModelAvailability.list(),
    bridge.llmProviderModelOverrides.list(),
  ]);
  return {
    connections,
    availabilityMap: toAvailabilityMap(availability.data),
    overrideMap: Object.fromEntries(
      overrides.data.map(({ providerId, modelId, overrides }) => [
        modelOptionKey({ connectionId: providerId, modelId }),
        overrides,
      ]),
    ) as OfModels<ModelTraits>,
  };
}

const none: Awaited<ReturnType<typeof readModels>> = {
  connections: [],
  availabilityMap: {},
  overrideMap: {},
};

/** The writer's connections and every model that can be chosen, always as they are now. */
export function useModels() {
  const {
    data = none,
    isLoading,
    error,
    refetch,
  } = useQuery({ queryKey: [modelQueries, 'choices'], queryFn: readModels });
  const { enabledConnections, options } = useMemo(() => buildModelOptions(data), [data]);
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
      /** For the moment when a menu opens after a list that could not be read. */
      refreshModels: refetch,
    }),
    [data, enabledConnections, options, isLoading, modelError, refetch],
  );
}

/** The connections alone, with their last known status. */
export function useConnections() {
  return useQuery<ProviderConnection[]>({ queryKey: [modelQueries, 'list'], queryFn: readConnections });
}

/** `resolveModelOption`, worked out anew only when something about the choice has changed. */
export function useResolvedModelOption(choice: ModelChoice) {
  const { preferredModel, promptDefaultOption, modelOptions, activeConnection, providerDefaultModelId } =
    choice;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the choice is a new record on every render, its parts are not
  return useMemo(
    () => resolveModelOption(choice),
    [preferredModel, promptDefaultOption, modelOptions, activeConnection, providerDefaultModelId],
  );
}
