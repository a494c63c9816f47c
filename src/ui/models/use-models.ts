import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { ModelTraits, ProviderConnection } from '#shared/records/models';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import {
  buildModelOptions,
  type ModelChoice,
  modelOptionKey,
  type OfModels,
  resolveModelOption,
  toAvailabilityMap,
} from './model-options';

/** All that a page knows of connections is one answer under this name; `ModelChangeRefresher` asks for it anew. */
export const modelQueries = 'llmProviders';

export interface KnownModels {
  connections: ProviderConnection[];
  availabilityMap: OfModels<boolean>;
  overrideMap: OfModels<ModelTraits>;
}

async function readModels(): Promise<KnownModels> {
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

const none: KnownModels = { connections: [], availabilityMap: {}, overrideMap: {} };

/** Every generation control of a page asks for the same list. */
const offered = new WeakMap<KnownModels, ReturnType<typeof buildModelOptions>>();

function offeredBy(known: KnownModels) {
  const built = offered.get(known) ?? buildModelOptions(known);
  offered.set(known, built);
  return built;
}

export const useKnownModels = (options: { refetchInterval?: number } = {}) =>
  useQuery({ queryKey: [modelQueries], queryFn: readModels, ...options });

/** The writer's connections and every model that can be chosen, always as they are now. */
export function useModels() {
  const { data = none, isLoading, error, refetch } = useKnownModels();
  const { enabledConnections, options } = offeredBy(data);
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
