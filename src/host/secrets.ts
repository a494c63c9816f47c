import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';

const CIPHER = 'aes-256-gcm';
const PREFIX = 'sealed:';
/** Stands in the key file when the system's keyring has the key. */
const IN_KEYRING = 'keyring';
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;
/** In milliseconds. A keyring that is locked may ask the writer for a password each time. */
const BEFORE_ASKING_AGAIN = 60_000;

/** Seals what nobody but the program may read, so that it can lie in a file or a table. */
export class Secrets {
  private readonly folder: string;
  private key: Promise<Buffer> | undefined;

  /** `folder`: where the key lies on a machine without a keyring. */
  constructor(folder: string) {
    this.folder = folder;
  }

  async seal(text: string): Promise<string> {
    const nonce = randomBytes(NONCE_LENGTH);
    const cipher = createCipheriv(CIPHER, await this.takeKey(), nonce);
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return PREFIX + Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64');
  }

  /**
   * Text that was never sealed comes back as it is. Fails when another key sealed it or it was changed, and waits
   * while the keyring asks the writer for its password.
   */
  async open(text: string): Promise<string> {
    if (!text.startsWith(PREFIX)) return text;
    const bytes = Buffer.from(text.slice(PREFIX.length), 'base64');
    const decipher = createDecipheriv(CIPHER, await this.takeKey(), bytes.subarray(0, NONCE_LENGTH));
    decipher.setAuthTag(bytes.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH));
    const sealed = bytes.subarray(NONCE_LENGTH + TAG_LENGTH);
    return Buffer.concat([decipher.update(sealed), decipher.final()]).toString('utf8');
  }

  private takeKey(): Promise<Buffer> {
    if (!this.key) {
      this.key = this.findKey().then((key) => Buffer.from(key, 'base64'));
      this.key.catch(() =>
        setTimeout(() => {
          this.key = undefined;
        }, BEFORE_ASKING_AGAIN).unref(),
      );
    }
    return this.key;
  }

  /** Where the first key was kept, every later one is looked for: another place could not open what it sealed. */
  private async findKey(): Promise<string> {
    const file = join(this.folder, 'key');
    const held = existsSync(file) ? readFileSync(file, 'utf8') : null;
    if (held) return held === IN_KEYRING ? keyringKey() : held;
    const fromKeyring = await keyringKey().catch(() => null);
    const key = fromKeyring ?? newKey();
    writeFileSync(file, fromKeyring ? IN_KEYRING : key, { mode: 0o600 });
    return key;
  }
}

const newKey = () => randomBytes(32).toString('base64');

/** The system's keyring holds one random key. Linux also has one that forgets everything when the machine stops. */
async function keyringKey(): Promise<string> {
  // Loaded when a secret needs it: the program's window does not wait for it.
  const { AsyncEntry }: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)(
    '@napi-rs/keyring',
  );
  const entry = new AsyncEntry('Tamberlyn', 'secrets', { linux: { store: 'secret-service' } });
  const held = await entry.getPassword();
  if (held) return held;
  const key = newKey();
  await entry.setPassword(key);
  return key;
}
