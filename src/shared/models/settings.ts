import type { ProviderConnection, ProviderKey } from '../records/models';
import { providerDefinitions } from './providers';

type Configured = Pick<ProviderConnection, 'providerKey' | 'settings' | 'hasApiKey'>;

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

/** A setting as it holds: the writer's, or else the catalogue's. */
export function settingOf({ providerKey, settings }: Configured, key: string): string {
  return settings[key]?.trim() || providerDefinitions[providerKey].defaultSettings[key]?.trim() || '';
}

/** The address of the service, if the connection names one. */
export function targetOf(connection: Configured): string | null {
  const addresses = ['endpoint', 'baseUrl', 'url'].map((key) => settingOf(connection, key));
  return addresses.find((address) => address) ?? null;
}

/** The setting that keeps a connection from being used, if there is one. */
export function missingSettingOf(connection: Configured): string | null {
  const required = REQUIRED_PROVIDER_SETTINGS[connection.providerKey];
  const isThere = required === 'apiKey' ? connection.hasApiKey : settingOf(connection, required);
  return isThere ? null : required;
}

/** What the writer has to do before a connection can be used, or nothing. */
export function describeMissingSetting(connection: Configured): string | null {
  const missing = missingSettingOf(connection);
  const { displayName } = providerDefinitions[connection.providerKey];
  const advice = 'Update the connection and try again.';
  return missing && `${displayName} is missing required setting(s): ${missing}. ${advice}`;
}

/**
 * The model that a connection runs when nobody chose one. A model that only the catalogue proposes gives way when the
 * service does not have it. `switchedOn`: the models that the writer has switched on.
 */
export function defaultModelOf(
  connection: Configured & Pick<ProviderConnection, 'modelsCache'>,
  switchedOn: string[],
): string | null {
  const { defaultSettings } = providerDefinitions[connection.providerKey];
  const keys = MODEL_SETTING_KEYS[connection.providerKey];
  const key = keys.find((candidate) => settingOf(connection, candidate));
  const configured = key ? settingOf(connection, key) : null;
  const listed = connection.modelsCache?.chat.map(({ id }) => id) ?? [];
  const isOnlyProposed = key && configured === defaultSettings[key] && listed.length > 0;
  if (configured && !(isOnlyProposed && !listed.includes(configured))) return configured;
  return listed.find((id) => switchedOn.includes(id)) ?? switchedOn[0] ?? null;
}
