import { setTimeout as wait } from 'node:timers/promises';
import type { Secrets } from '#host';
import { ADDRESSES, hostOf, splitAddress } from './addresses';

type Settings = Record<string, string>;
type Keeper = Pick<Secrets, 'seal' | 'open'>;

/** What opens a service. It is never logged and never sent to a page. */
export interface ConnectionSecrets {
  apiKey?: string;
  /** `name:password`, as they stood in the address. */
  credentials?: string;
}

const SECRETS = ['apiKey', 'credentials'] as const;
/** In milliseconds. */
const PATIENCE = 1000;

/** Stored settings as everybody may see them. */
export function withoutSecrets({ apiKey, credentials, ...settings }: Settings): Settings {
  return settings;
}

/** A key that cannot be opened now counts as none. It stays stored: the keyring may be open tomorrow. */
export async function openSecrets(stored: Settings, keeper: Keeper): Promise<ConnectionSecrets> {
  const secrets: ConnectionSecrets = {};
  for (const name of SECRETS) {
    const text = stored[name] && (await keeper.open(stored[name]).catch(() => null));
    if (text) secrets[name] = text;
  }
  return secrets;
}

/** The stored texts that cannot be opened now. A keyring that waits for the writer's password holds up nobody. */
export async function findLocked(sealed: string[], keeper: Keeper): Promise<string[]> {
  const tried = sealed.map(async (text) => {
    const opened = keeper.open(text).then(
      () => true,
      () => false,
    );
    return (await Promise.race([opened, wait(PATIENCE, false, { ref: false })])) ? [] : text;
  });
  return (await Promise.all(tried)).flat();
}

function refuse(cause: unknown): never {
  throw new Error("The key could not be stored safely. Unlock the system's keyring and try again.", {
    cause,
  });
}

/** What the writer has entered, with nothing left in it that others must not read. */
export async function sealSecrets(entered: Settings, stored: Settings, keeper: Keeper): Promise<Settings> {
  const { credentials: _, ...settings } = entered;
  const seal = async (name: keyof ConnectionSecrets, text: string) => {
    const isStored = stored[name] && (await keeper.open(stored[name]).catch(() => null)) === text;
    settings[name] = isStored ? stored[name]! : text && (await keeper.seal(text).catch(refuse));
  };
  if (settings.apiKey !== undefined) await seal('apiKey', settings.apiKey.trim());
  for (const key of ADDRESSES) {
    const { address, credentials } = splitAddress(settings[key]?.trim() ?? '');
    if (address) settings[key] = address;
    if (credentials) await seal('credentials', credentials);
  }
  return settings;
}

/** A key that was not mentioned stays. A password stays with the server for which it was entered. */
export function keepSecrets(entered: Settings, stored: Settings): Settings {
  const isSameServer = ADDRESSES.some((key) => entered[key] && hostOf(entered[key]) === hostOf(stored[key]));
  return {
    ...(stored.apiKey && { apiKey: stored.apiKey }),
    ...(stored.credentials && isSameServer && { credentials: stored.credentials }),
    ...entered,
  };
}
