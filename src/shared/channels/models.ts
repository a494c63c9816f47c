import type { LlmProvidersChangedEvent } from '../records/events';
import type {
  ProviderConnection,
  ProviderConnectionInput,
  ProviderConnectionPatch,
  ProviderModelAvailability,
  ProviderModelOverride,
} from '../records/models';
import { area, ask, askFor, askToChange, askWith, type Done, type One, push } from './define';

type OfModel = { providerId: string; modelId: string };

const ofProvider = (providerId?: string) => ({ providerId });

export const llmProviders = area('llm-providers', {
  list: ask<One<ProviderConnection[]>>(),
  create: askFor<ProviderConnectionInput, One<ProviderConnection>>(),
  update: askToChange<ProviderConnectionPatch, One<ProviderConnection>>(),
  remove: askFor<string, Done>('delete'),
  reorder: askWith<[orderedIds: string[]], { orderedIds: string[] }, One<ProviderConnection[]>>(
    (orderedIds) => ({
      orderedIds,
    }),
  ),
  test: askFor<string, One<ProviderConnection>>(),
  onChange: push<LlmProvidersChangedEvent>('llm-providers:changed'),
});

export const llmProviderModelOverrides = area('llm-provider-model-overrides', {
  list: askWith<[providerId?: string], { providerId?: string }, One<ProviderModelOverride[]>>(ofProvider),
  upsert: askFor<OfModel & Pick<ProviderModelOverride, 'overrides'>, One<ProviderModelOverride>>(),
  remove: askFor<OfModel, Done>('delete'),
});

export const llmProviderModelAvailability = area('llm-provider-model-availability', {
  list: askWith<[providerId?: string], { providerId?: string }, One<ProviderModelAvailability[]>>(ofProvider),
  upsert: askFor<OfModel & { enabled: boolean }, One<ProviderModelAvailability>>(),
  remove: askFor<OfModel, Done>('delete'),
});
