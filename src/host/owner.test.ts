/*
 * Checks who gets a data folder, and with which file rights, on a fresh temporary folder. Both
 * contenders run in one process, since each call opens its own connection to the lock.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ownFolder } from './owner';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'owner-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('who comes second hears whether the owner has answered', async () => {
  const owner = await ownFolder(folder);
  // No one listens for knocks yet, so the knock file stays until the 300 ms are over.
  await expect(ownFolder(folder, 300)).rejects.toThrow(/^It is running already, but does not answer\./);
  let mayStay = false;
  // The first answer is false and leaves the knock file in place; a later true removes it, and the
  // newcomer gets null.
  const leave = owner!.onKnock(() => {
    const answer = mayStay;
    mayStay = true;
    return answer;
  });
  expect(await ownFolder(folder)).toBeNull();
  expect(mayStay).toBe(true);
  leave();
  owner!.release();
  (await ownFolder(folder))!.release();
});

test('nobody else can open the lock, also where an older program has left it open to all', async () => {
  // `mkdirSync` leaves the mode of an existing folder alone, so this needs the explicit
  // `chmodSync`.
  mkdirSync(join(folder, 'owner'), { mode: 0o755 });
  writeFileSync(join(folder, 'owner/lock'), '', { mode: 0o644 });
  const owner = await ownFolder(folder);
  const rights = ['owner', 'owner/lock'].map((name) =>
    (statSync(join(folder, name)).mode & 0o777).toString(8),
  );
  expect(rights).toEqual(['700', '600']);
  owner!.release();
});
