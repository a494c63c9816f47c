import { providerDefinitions } from '#shared/models/providers';
import type { ProviderKey } from '#shared/records/models';
import { ADDRESSES, comparableAddress } from './addresses';

type Settings = Record<string, string>;

/** Trimmed settings without blank ones. */
export function withoutBlanks(settings: Settings): Settings {
  const filled = Object.entries(settings).filter(([, value]) => typeof value === 'string' && value.trim());
  return Object.fromEntries(filled.map(([key, value]) => [key, value.trim()]));
}

/** Fills blank settings with the provider's defaults. */
export function mergeSettings(providerKey: ProviderKey, settings: Settings): Settings {
  return { ...withoutBlanks(providerDefinitions[providerKey].defaultSettings), ...withoutBlanks(settings) };
}

/** Whether the change may lead to another service. The chosen model and the spelling of an address do not matter. */
export function hasProviderSettingsChanged(before: Settings, after: Settings): boolean {
  return Object.keys({ ...before, ...after }).some((key) => {
    if (key === 'model' || key === 'defaultModel') return false;
    const [old = '', now = ''] = [before[key]?.trim(), after[key]?.trim()];
    return ADDRESSES.includes(key) ? comparableAddress(old) !== comparableAddress(now) : old !== now;
  });
}
