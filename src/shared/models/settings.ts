import type { ProviderConnection, ProviderKey } from '../records/models';
import { providerDefinitions } from './providers';

type Configured = Pick<ProviderConnection, 'providerKey' | 'settings' | 'hasApiKey'>;

/** The setting that each provider cannot work without. */
const REQUIRED_PROVIDER_SETTINGS: Record<ProviderKey, string> = {
  lmstudio: 'endpoint',
  ollama: 'endpoint',
  openai: 'apiKey',
  anthropic: 'apiKey',
  gemini: 'apiKey',
};

/** The setting that holds the default model. */
const DEFAULT_MODEL_SETTINGS: Record<ProviderKey, string> = {
  lmstudio: 'model',
  ollama: 'model',
  openai: 'defaultModel',
  anthropic: 'defaultModel',
  gemini: 'defaultModel',
};

/** The value of a setting: the writer's, or the provider's default. */
export function settingOf({ providerKey, settings }: Configured, key: string): string {
  return settings[key]?.trim() || providerDefinitions[providerKey].defaultSettings[key]?.trim() || '';
}

/** The address of the service for messages, without its query, which may be a key. Null when the connection has none. */
export function addressOf(connection: Configured): string | null {
  const addresses = ['endpoint', 'baseUrl', 'url'].map((key) => settingOf(connection, key));
  return addresses.find((address) => address)?.replace(/\?.*/s, '') ?? null;
}

/** The required setting that is missing, if any. */
export function missingSettingOf(connection: Configured): string | null {
  const required = REQUIRED_PROVIDER_SETTINGS[connection.providerKey];
  const isThere = required === 'apiKey' ? connection.hasApiKey : settingOf(connection, required);
  return isThere ? null : required;
}

/** A message about the missing setting; null when there is none. */
export function describeMissingSetting(connection: Configured): string | null {
  const missingSetting = missingSettingOf(connection);
  const { displayName } = providerDefinitions[connection.providerKey];
  const advice = 'Update the connection and try again.';
  return missingSetting && `${displayName} is missing required setting(s): ${missingSetting}. ${advice}`;
}

/**
 * The model of a connection when none was chosen. The provider's built-in default is skipped if the service does not
 * have it. `enabledModels` are the models that the writer has enabled.
 */
export function defaultModelOf(
  connection: Configured & Pick<ProviderConnection, 'modelsCache'>,
  enabledModels: string[] = [],
): string | null {
  const { providerKey, modelsCache } = connection;
  const setting = DEFAULT_MODEL_SETTINGS[providerKey];
  const configured = settingOf(connection, setting);
  const isBuiltIn = configured === providerDefinitions[providerKey].defaultSettings[setting];
  const listed = modelsCache?.chat.map(({ id }) => id) ?? [];
  const isSkipped = isBuiltIn && listed.length > 0 && !listed.includes(configured);
  if (configured && !isSkipped) return configured;
  return listed.find((id) => enabledModels.includes(id)) ?? enabledModels[0] ?? null;
}
