import type { ProviderDefinition, ProviderKey } from '../records/models';

type Settings = Record<string, string | undefined>;

/** Without these no request can be made. */
export const REQUIRED_PROVIDER_SETTINGS: Record<ProviderKey, string> = {
  lmstudio: 'endpoint',
  ollama: 'endpoint',
  openai: 'apiKey',
  anthropic: 'apiKey',
  gemini: 'apiKey',
};

/** Where a connection names its default model; the first that says something holds. */
export const MODEL_SETTING_KEYS: Record<ProviderKey, string[]> = {
  lmstudio: ['model'],
  ollama: ['model'],
  openai: ['defaultModel', 'model'],
  anthropic: ['defaultModel', 'model'],
  gemini: ['defaultModel', 'model'],
};

export function assertRequiredProviderSettings(
  providerKey: ProviderKey,
  settings: Settings,
  { displayName }: ProviderDefinition,
): void {
  const required = REQUIRED_PROVIDER_SETTINGS[providerKey];
  if (settings[required]?.trim()) return;
  throw new Error(
    `${displayName} is missing required setting(s): ${required}. Update the connection and try again.`,
  );
}

/** Fails when neither the writer nor the catalogue names a model. */
export function resolveConfiguredModelId(
  providerKey: ProviderKey,
  settings: Settings,
  { displayName, defaultSettings }: ProviderDefinition,
): string {
  for (const key of MODEL_SETTING_KEYS[providerKey]) {
    const modelId = settings[key]?.trim() || defaultSettings[key]?.trim();
    if (modelId) return modelId;
  }
  throw new Error(
    `${displayName} does not have a default model configured. Please supply one in connection settings.`,
  );
}
