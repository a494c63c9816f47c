import type { ModelTraits, ProviderConnection, ProviderModel } from '#shared/records/models';
import { type ByModel, modelOptionKey } from '../model-options';

/** A row in the list of a connection's models. */
export interface ProviderModelRow extends Partial<Omit<ProviderModel, 'id' | 'name'>> {
  modelId: string;
  displayName: string;
  /** Whether the server no longer has the model. It is listed because the writer has settings for it. */
  isMissing: boolean;
  isEnabled: boolean;
  hasOverride: boolean;
}

interface Decisions {
  availabilityMap: ByModel<boolean>;
  overrideMap: ByModel<ModelTraits>;
}

/** The models of the server in its order, then the missing ones. */
export function buildProviderModelRows(
  { id: connectionId, modelsCache }: Pick<ProviderConnection, 'id' | 'modelsCache'>,
  { availabilityMap, overrideMap }: Decisions,
): ProviderModelRow[] {
  const prefix = modelOptionKey({ connectionId, modelId: '' });
  const rowOf = (modelId: string) => ({
    modelId,
    displayName: modelId,
    isMissing: true,
    isEnabled: availabilityMap[prefix + modelId] ?? false,
    hasOverride: prefix + modelId in overrideMap,
  });
  const fetched = (modelsCache?.chat ?? []).map(({ id, name, ...known }) => ({
    ...rowOf(id),
    ...known,
    displayName: name.trim() || id,
    isMissing: false,
  }));
  const decided = Object.keys({ ...availabilityMap, ...overrideMap })
    .filter((key) => key.startsWith(prefix))
    .map((key) => key.slice(prefix.length));
  const missingIds = decided.filter((id) => !fetched.some(({ modelId }) => modelId === id));
  return [...fetched, ...missingIds.sort((a, b) => a.localeCompare(b)).map(rowOf)];
}

export interface ModelFilter {
  searchText: string;
  reasoningOnly: boolean;
  toolsOnly: boolean;
}

export function filterProviderModels(rows: ProviderModelRow[], filter: ModelFilter): ProviderModelRow[] {
  const searchedParts = tokenizeModelSearch(filter.searchText);
  return rows.filter(({ displayName, modelId, capabilities }) => {
    if (filter.reasoningOnly && !capabilities?.reasoning) return false;
    if (filter.toolsOnly && !capabilities?.tools) return false;
    const tokens = tokenizeModelSearch(`${displayName} ${modelId}`);
    return searchedParts.every((part) => tokens.some((token) => token.includes(part)));
  });
}

/** Splits a text into words, letters and digits: "Llama 8B" becomes llama, 8b, 8 and b. */
function tokenizeModelSearch(text: string): string[] {
  const runs = text.toLocaleLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  return [...new Set(runs.flatMap((run) => [run, ...(run.match(/\p{L}+|\p{N}+/gu) ?? [])]))];
}

export const noFilter: ModelFilter = { searchText: '', reasoningOnly: false, toolsOnly: false };
