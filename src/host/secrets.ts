import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';

const CIPHER = 'aes-256-gcm';
const PREFIX = 'sealed:';
/** The content of the key file when the key is in the system's keyring. */
const IN_KEYRING = 'keyring';
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;
/** The time before the keyring is tried again. A locked keyring may ask the writer for a password at each try. */
const KEYRING_RETRY_MS = 60_000;

/** Encrypts texts, such as API keys, so that they can be stored in a file or a table. */
export class Secrets {
  private key: Promise<Buffer> | undefined;

  /** `folder` holds the key on a machine without a keyring. */
  constructor(private readonly folder: string) {}

  async seal(text: string): Promise<string> {
    const nonce = randomBytes(NONCE_LENGTH);
    const cipher = createCipheriv(CIPHER, await this.takeKey(), nonce);
    const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return PREFIX + Buffer.concat([nonce, cipher.getAuthTag(), ciphertext]).toString('base64');
  }

  /**
   * Decrypts a text; one that was never encrypted comes back as it is. Fails when the text was changed or belongs to
   * another key, and waits while the keyring asks the writer for its password.
   */
  async open(text: string): Promise<string> {
    if (!text.startsWith(PREFIX)) return text;
    const bytes = Buffer.from(text.slice(PREFIX.length), 'base64');
    const decipher = createDecipheriv(CIPHER, await this.takeKey(), bytes.subarray(0, NONCE_LENGTH));
    decipher.setAuthTag(bytes.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH));
    const ciphertext = bytes.subarray(NONCE_LENGTH + TAG_LENGTH);
    return Buffer.concat([decipher.update(ciphertext), decipher.final()]).toString('utf8');
  }

  private takeKey(): Promise<Buffer> {
    if (!this.key) {
      this.key = this.findKey().then((key) => Buffer.from(key, 'base64'));
      this.key.catch(() =>
        setTimeout(() => {
          this.key = undefined;
        }, KEYRING_RETRY_MS).unref(),
      );
    }
    return this.key;
  }

  /**
   * The key, always from the place where the first one was stored. A new key from another place could not decrypt old
   * secrets.
   */
  private async findKey(): Promise<string> {
    const file = join(this.folder, 'key');
    const storedKey = existsSync(file) ? readFileSync(file, 'utf8') : null;
    if (storedKey) return storedKey === IN_KEYRING ? keyringKey() : storedKey;
    const fromKeyring = await keyringKey().catch(() => null);
    const key = fromKeyring ?? newKey();
    writeFileSync(file, fromKeyring ? IN_KEYRING : key, { mode: 0o600 });
    return key;
  }
}

const newKey = () => randomBytes(32).toString('base64');

/**
 * The key in the system's keyring. On Linux the secret service is named, because the other store is lost at a shutdown.
 */
async function keyringKey(): Promise<string> {
  // The library is loaded at first use, so that the first window does not wait for it.
  const { AsyncEntry }: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)(
    '@napi-rs/keyring',
  );
  const entry = new AsyncEntry('Tamberlyn', 'secrets', { linux: { store: 'secret-service' } });
  const storedKey = await entry.getPassword();
  if (storedKey) return storedKey;
  const key = newKey();
  await entry.setPassword(key);
  return key;
}
