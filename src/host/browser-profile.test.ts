/*
 * Checks that `unlockProfile` waits for a recorded process that still runs on the profile, with a
 * Node process in the browser's place. Both ways of finding its command line, `/proc` and `ps`,
 * run on Linux.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { recordBrowserProcess, unlockProfile } from './browser-profile';

test.runIf(process.platform === 'linux').each(['linux', 'darwin'] as const)(
  'the profile is free only when the browser of a killed program has ended: %s',
  async (platform) => {
    const folder = mkdtempSync(join(tmpdir(), 'profile-'));
    const untilTold = 'console.log("on"); process.stdin.resume().on("end", () => setTimeout(() => {}, 300))';
    // After `--`, Node leaves the argument to the script, but it still shows in the command line
    // that `unlockProfile` compares.
    const browser = spawn(process.execPath, ['-e', untilTold, '--', `--user-data-dir=${folder}`]);
    // A process that is only starting has no command line yet.
    await once(browser.stdout, 'data');
    const commandLine = `/proc/${browser.pid}/cmdline`;
    recordBrowserProcess(folder, browser.pid);
    let isFree = false;
    const unlocked = unlockProfile(folder, platform).then(() => {
      isFree = true;
    });
    await wait(100);
    expect(isFree).toBe(false);
    // The process ends 300 ms after its input closes, well before the five seconds after which it
    // would be killed.
    browser.stdin.end();
    await unlocked;
    expect(await readFile(commandLine, 'utf8').catch(() => '')).toBe('');
    rmSync(folder, { recursive: true });
  },
);
