/*
 * Gives each kind of provider one client, which is created at the first request for it and then
 * shared by later callers.
 */
import type { ProviderKey } from '#shared/records/models';
import type { ModelClient } from './client';

/** Clients are imported at first use, so that their libraries do not slow down the start. */
const loaders: Record<ProviderKey, () => Promise<ModelClient>> = {
  lmstudio: async () => new (await import('./lmstudio/client')).LmStudioProvider(),
  ollama: async () => new (await import('./ollama/client')).OllamaProvider(),
  openai: async () => new (await import('./openai/client')).OpenAiProvider(),
  anthropic: async () => new (await import('./anthropic/client')).AnthropicProvider(),
  gemini: async () => new (await import('./gemini/client')).GeminiProvider(),
};

const clients: { [Key in ProviderKey]?: Promise<ModelClient> } = {};

export function clientFor(providerKey: ProviderKey): Promise<ModelClient> {
  // The promise is stored, not the finished client, so two callers during the import share one
  // instance.
  clients[providerKey] ??= loaders[providerKey]();
  return clients[providerKey];
}
