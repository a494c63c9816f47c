/*
 * Checks who gets a data folder when programs start twice, and that the lock stays private. Both
 * sides run in one process, since a second database connection is refused the lock just as another
 * program would be.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { lockDataFolder } from './data-folder-lock';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'owner-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('a second start learns whether the running program has answered', async () => {
  const owner = await lockDataFolder(folder);
  // Nobody listens yet, so the knock file stays until the 300 ms are over.
  await expect(lockDataFolder(folder, 300)).rejects.toThrow(/^It is running already, but does not answer\./);
  let mayStay = false;
  // The first look returns false and leaves the knock in place; the next one, 250 ms later,
  // deletes it.
  const stopListening = owner!.onSecondStart(() => {
    const answer = mayStay;
    mayStay = true;
    return answer;
  });
  // On a system whose file watchers are all taken, one more would end the start.
  expect(process.getActiveResourcesInfo()).not.toContain('FSEventWrap');
  expect(await lockDataFolder(folder)).toBeNull();
  expect(mayStay).toBe(true);
  stopListening();
  owner!.release();
  (await lockDataFolder(folder))!.release();
});

test('no other user can open the lock, even where an older version has left it readable', async () => {
  // A mode given at creation does not change what exists already, so this needs the explicit
  // `chmodSync` calls.
  mkdirSync(join(folder, 'owner'), { mode: 0o755 });
  writeFileSync(join(folder, 'owner/lock'), '', { mode: 0o644 });
  const owner = await lockDataFolder(folder);
  const rights = ['owner', 'owner/lock'].map((name) =>
    (statSync(join(folder, name)).mode & 0o777).toString(8),
  );
  expect(rights).toEqual(['700', '600']);
  owner!.release();
});
