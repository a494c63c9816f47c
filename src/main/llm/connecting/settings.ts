import { providerDefinitions } from '#shared/models/providers';
import type { ProviderKey } from '#shared/records/models';
import { ADDRESSES, comparableAddress } from './addresses';

type Settings = Record<string, string>;

/** Trimmed, without what is blank. */
export function filled(settings: Settings): Settings {
  const said = Object.entries(settings).filter(([, value]) => typeof value === 'string' && value.trim());
  return Object.fromEntries(said.map(([key, value]) => [key, value.trim()]));
}

/** What the writer left blank is as the catalogue has it. */
export function mergeSettings(providerKey: ProviderKey, settings: Settings): Settings {
  return { ...filled(providerDefinitions[providerKey].defaultSettings), ...filled(settings) };
}

/** Whether another service may answer now. The choice of a model does not matter, nor how an address is spelled. */
export function hasProviderSettingsChanged(before: Settings, after: Settings): boolean {
  return Object.keys({ ...before, ...after }).some((key) => {
    if (key === 'model' || key === 'defaultModel') return false;
    const [old = '', now = ''] = [before[key]?.trim(), after[key]?.trim()];
    return ADDRESSES.includes(key) ? comparableAddress(old) !== comparableAddress(now) : old !== now;
  });
}
