/*
 * Declares how pages manage model providers and, for single models of a provider, overrides and
 * availability. Changes are plain requests, not writes, so handlers may work asynchronously, and a
 * page that needs one change done before the next must await it.
 */
import type { LlmProvidersChangedEvent } from '../records/events';
import type {
  ProviderConnection,
  ProviderConnectionInput,
  ProviderConnectionPatch,
  ProviderModelAvailability,
  ProviderModelOverride,
} from '../records/models';
import {
  area,
  changeRequest,
  type Done,
  type One,
  packedRequest,
  push,
  request,
  requestWith,
} from './define';

type OfModel = { providerId: string; modelId: string };

/**
 * Wraps the optional id in an object: `list('p1')` sends `{ providerId: 'p1' }`, and `list()`
 * sends the field as undefined.
 */
const ofProvider = (providerId?: string) => ({ providerId });

/**
 * `remove` travels on `llm-providers:delete`, since its verb replaces the member name.
 * `reorder(['b', 'a'])` sends `{ orderedIds: ['b', 'a'] }`.
 */
export const llmProviders = area('llm-providers', {
  list: request<One<ProviderConnection[]>>(),
  create: requestWith<ProviderConnectionInput, One<ProviderConnection>>(),
  update: changeRequest<ProviderConnectionPatch, One<ProviderConnection>>(),
  remove: requestWith<string, Done>('delete'),
  reorder: packedRequest<[orderedIds: string[]], { orderedIds: string[] }, One<ProviderConnection[]>>(
    (orderedIds) => ({
      orderedIds,
    }),
  ),
  test: requestWith<string, One<ProviderConnection>>(),
  onChange: push<LlmProvidersChangedEvent>('llm-providers:changed'),
});

/**
 * A record is addressed by provider and model together, not by an id of its own.
 */
export const llmProviderModelOverrides = area('llm-provider-model-overrides', {
  list: packedRequest<[providerId?: string], { providerId?: string }, One<ProviderModelOverride[]>>(
    ofProvider,
  ),
  upsert: requestWith<OfModel & Pick<ProviderModelOverride, 'overrides'>, One<ProviderModelOverride>>(),
  remove: requestWith<OfModel, Done>('delete'),
});

export const llmProviderModelAvailability = area('llm-provider-model-availability', {
  list: packedRequest<[providerId?: string], { providerId?: string }, One<ProviderModelAvailability[]>>(
    ofProvider,
  ),
  upsert: requestWith<OfModel & { enabled: boolean }, One<ProviderModelAvailability>>(),
  remove: requestWith<OfModel, Done>('delete'),
});
