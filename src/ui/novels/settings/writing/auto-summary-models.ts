/*
 * Builds the list of models to choose from for automatic summaries. Enabled connections are sorted
 * by position, and each is expanded into its default model followed by the cached chat models that
 * are switched on.
 */
import { defaultModelOf } from '#shared/models/settings';
import type { ModelConfig, ProviderConnection } from '#shared/records/models';
import { type ByModel, modelOptionKey } from '../../../models/model-options';

export interface AutoSummaryModel extends ModelConfig {
  key: string;
  connectionName: string;
  /** Null if the connection does not name its default model. */
  modelName: string | null;
  isProviderDefault: boolean;
}

interface Known {
  connections: ProviderConnection[];
  availabilityMap: ByModel<boolean>;
}

/** The models for automatic summaries: for each enabled connection, its default and then its enabled models. */
export function autoSummaryModels({ connections, availabilityMap }: Known): AutoSummaryModel[] {
  return connections
    .filter(({ enabled }) => enabled)
    .toSorted((one, other) => (one.position ?? 0) - (other.position ?? 0))
    .flatMap((connection) => {
      // Keys come from `modelOptionKey`, as do the lookups in `availabilityMap`, so the two match.
      const option = (
        modelId: string,
        modelName: string | null,
        { isProviderDefault }: { isProviderDefault: boolean },
      ) => {
        const model = { connectionId: connection.id, modelId };
        return {
          ...model,
          key: modelOptionKey(model),
          connectionName: connection.name,
          modelName,
          isProviderDefault,
        };
      };
      // Ids are trimmed before blank ones are dropped. A blank name falls back to the id: " a "
      // with the name " " becomes "a" named "a".
      const cached = (connection.modelsCache?.chat ?? [])
        .map(({ id, name }) => ({ id: id.trim(), name: name?.trim() || id.trim() }))
        .filter(({ id }) => id);
      const defaultId = defaultModelOf(connection);
      // A default from the connection is named by its id, even if the cache has a nicer name.
      // Otherwise the first cached model is the default.
      const defaultModel = defaultId ? { id: defaultId, name: defaultId } : cached[0];
      // The default is left out here because it is already listed, whether or not it is switched
      // on.
      const others = cached.filter(
        ({ id }) =>
          id !== defaultModel?.id &&
          availabilityMap[modelOptionKey({ connectionId: connection.id, modelId: id })],
      );
      // A connection with neither a default nor a cache still gets one entry, with an empty id and
      // a null name.
      return [
        option(defaultModel?.id ?? '', defaultModel?.name ?? null, { isProviderDefault: true }),
        ...others.map(({ id, name }) => option(id, name, { isProviderDefault: false })),
      ];
    });
}
