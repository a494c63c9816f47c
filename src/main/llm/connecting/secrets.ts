import { setTimeout as wait } from 'node:timers/promises';
import type { Secrets } from '#host';
import { ADDRESSES, hostOf, splitAddress } from './addresses';

type Settings = Record<string, string>;
type Encryption = Pick<Secrets, 'seal' | 'open'>;

/** The key and password of a service. They are never logged and never sent to a page. */
export interface ConnectionSecrets {
  apiKey?: string;
  /** `name:password`, as written in the address. */
  credentials?: string;
  /** The query of the address, which may contain a key. */
  query?: string;
}

const SECRETS = ['apiKey', 'credentials'] as const;
const KEYRING_TIMEOUT_MS = 1000;

/** Stored settings without secrets, for pages and logs. */
export function withoutSecrets({ apiKey, credentials, ...settings }: Settings): Settings {
  return settings;
}

/**
 * Decrypts the secrets. One that cannot be decrypted now is left out, but stays stored: the keyring may only be locked.
 */
export async function openSecrets(stored: Settings, encryption: Encryption): Promise<ConnectionSecrets> {
  const secrets: ConnectionSecrets = {};
  for (const name of SECRETS) {
    const text = stored[name] && (await encryption.open(stored[name]).catch(() => null));
    if (text) secrets[name] = text;
  }
  const queries = ADDRESSES.flatMap((name) => /\?(.+)/s.exec(stored[name] ?? '')?.[1] ?? []);
  if (queries.length) secrets.query = queries.join('&');
  return secrets;
}

/**
 * The stored keys that cannot be decrypted now. The time limit is for a keyring that waits for the writer's password.
 */
export async function findUnreadable(sealedTexts: string[], encryption: Encryption): Promise<string[]> {
  const checks = sealedTexts.map(async (text) => {
    const isReadable = encryption.open(text).then(
      () => true,
      () => false,
    );
    const isReadableInTime = await Promise.race([
      isReadable,
      wait(KEYRING_TIMEOUT_MS, false, { ref: false }),
    ]);
    return isReadableInTime ? [] : text;
  });
  return (await Promise.all(checks)).flat();
}

function refuse(cause: unknown): never {
  throw new Error("The key could not be stored safely. Unlock the system's keyring and try again.", {
    cause,
  });
}

/** Encrypts the secrets in entered settings, and moves passwords out of addresses. */
export async function sealSecrets(
  entered: Settings,
  stored: Settings,
  encryption: Encryption,
): Promise<Settings> {
  const { credentials: _, ...settings } = entered;
  const seal = async (name: keyof ConnectionSecrets, text: string) => {
    // The same text encrypted again would look like a new key, and so like another service.
    const isStored = stored[name] && (await encryption.open(stored[name]).catch(() => null)) === text;
    settings[name] = isStored ? stored[name]! : text && (await encryption.seal(text).catch(refuse));
  };
  if (settings.apiKey !== undefined) await seal('apiKey', settings.apiKey.trim());
  for (const key of ADDRESSES) {
    if (settings[key] === undefined) continue;
    const { address, credentials } = splitAddress(settings[key].trim());
    settings[key] = address;
    // An address that ends after its password has no host yet, and the password may belong to no other.
    if (address && credentials) await seal('credentials', credentials);
  }
  return settings;
}

/** Adds the stored secrets that were not entered again. A password is kept only for the same host. */
export function keepSecrets(entered: Settings, stored: Settings): Settings {
  const isSameServer = ADDRESSES.some((key) => entered[key] && hostOf(entered[key]) === hostOf(stored[key]));
  return {
    ...(stored.apiKey && { apiKey: stored.apiKey }),
    ...(stored.credentials && isSameServer && { credentials: stored.credentials }),
    ...entered,
  };
}
