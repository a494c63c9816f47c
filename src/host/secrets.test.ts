/*
 * Seals and opens texts with a keyring that lives in memory and can be made unreachable. A new
 * Secrets object acts as a restart: it holds no key yet and must find it through the key file in
 * the shared folder.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, expect, test } from 'vitest';
import { Secrets } from './secrets';

const keyring = { password: null as string | null, isThere: true };
// Node caches the loaded module, so secrets.ts gets this class when it requires the library at
// first use.
Object.assign(createRequire(import.meta.url)('@napi-rs/keyring'), {
  AsyncEntry: class {
    constructor() {
      if (!keyring.isThere) throw new Error('no keyring');
    }
    getPassword = async () => keyring.password;
    setPassword = async (password: string) => {
      keyring.password = password;
    };
  },
});

const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-secrets-'));
afterAll(() => rmSync(folder, { recursive: true }));
afterEach(() => {
  rmSync(join(folder, 'key'), { force: true });
  Object.assign(keyring, { password: null, isThere: true });
});

test.each([{ isThere: true }, { isThere: false }])(
  'a sealed key opens after a restart, keyring: %o',
  async (machine) => {
    Object.assign(keyring, machine);
    const sealed = await new Secrets(folder).seal('sk-пароль');
    expect(sealed).not.toContain('sk-');
    expect(await new Secrets(folder).open(sealed)).toBe('sk-пароль');
    expect(statSync(join(folder, 'key')).mode & 0o077).toBe(0);
  },
);

test('a secret can be read again after the keyring was locked', async () => {
  const sealed = await new Secrets(folder).seal('sk-1');
  // The key file already points to the keyring, so opening fails instead of making a new key.
  keyring.isThere = false;
  await expect(new Secrets(folder).open(sealed)).rejects.toThrow('no keyring');
  keyring.isThere = true;
  expect(await new Secrets(folder).open(sealed)).toBe('sk-1');
});

test('a changed secret is refused', async () => {
  const secrets = new Secrets(folder);
  const sealed = await secrets.seal('sk-1');
  // The sealed bytes are 12 of nonce, 16 of tag and 4 of ciphertext. The last four base64
  // characters cover the end of the ciphertext, so the tag no longer fits.
  const changed = sealed.slice(0, -4) + (sealed.endsWith('AAAA') ? 'BBBB' : 'AAAA');
  await expect(secrets.open(changed)).rejects.toThrow();
});
