/*
 * Runs a small Node process in the role of a browser and checks that freeProfile does not finish
 * while it is alive. No lock link exists, so the note alone leads to that process.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { freeProfile, noteBrowser } from './profile';

test.runIf(process.platform === 'linux')(
  'a browser that was just starting when its program was killed is waited for',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'profile-'));
    const wait = 'process.stdin.resume().on("end", () => setTimeout(() => {}, 300))';
    // Node leaves what follows `--` to the script, but the folder still stands in the command line
    // that freeProfile looks for.
    const browser = spawn(process.execPath, ['-e', wait, '--', `--user-data-dir=${folder}`]);
    noteBrowser(folder, browser.pid);
    const isFree = freeProfile(folder).then(() => 'free');
    const ended = new Promise((resolve) => browser.once('exit', () => resolve('ended')));
    browser.stdin.end();
    expect(await Promise.race([isFree, ended])).toBe('ended');
    expect(await isFree).toBe('free');
    rmSync(folder, { recursive: true });
  },
);
