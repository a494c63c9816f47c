import { spawnSync } from 'node:child_process';
import { readFileSync, readlinkSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** Links that a browser creates in its profile while it uses it. */
const [LOCK, SOCKET, COOKIE] = ['SingletonLock', 'SingletonSocket', 'SingletonCookie'] as const;

/**
 * The file with the process id of the browser that was started last. A browser that is still starting has no lock yet.
 */
const PROCESS_FILE = 'started';

/** The time that the browser of a killed program may take to end. */
const END_TIMEOUT_MS = 5000;

/**
 * Waits for the browser of a killed program to end, and removes its lock from the profile. The lock names the machine: if
 * that was renamed since, the next browser would think that the profile is in use elsewhere, and refuse to start.
 */
export async function unlockProfile(folder: string, platform = process.platform): Promise<void> {
  const deadline = Date.now() + END_TIMEOUT_MS;
  for (const processId of [readProcessId(folder), readLockHolder(join(folder, LOCK))]) {
    while (processId && isBrowserOf(processId, folder, platform)) {
      if (Date.now() > deadline) process.kill(processId, 'SIGKILL');
      await wait(20);
    }
  }
  removeSocket(join(folder, SOCKET));
  for (const link of [LOCK, SOCKET, COOKIE]) rmSync(join(folder, link), { force: true });
}

/** The socket is in a folder of its own among the system's temporary files, which nobody else would delete. */
function removeSocket(link: string) {
  try {
    const socketFolder = dirname(readlinkSync(link));
    for (const name of [SOCKET, COOKIE]) rmSync(join(socketFolder, name), { force: true });
    rmdirSync(socketFolder);
  } catch {
    // The browser has ended by itself, or ran on another machine.
  }
}

/** Notes the browser that uses the profile. One that could not be started has no process id. */
export function recordBrowserProcess(folder: string, processId = 0) {
  writeFileSync(join(folder, PROCESS_FILE), String(processId));
}

function readProcessId(folder: string): number {
  try {
    return Number(readFileSync(join(folder, PROCESS_FILE), 'utf8'));
  } catch {
    return 0;
  }
}

/** The process id in the lock, whose target is `machine-process`. */
function readLockHolder(lock: string): number | null {
  try {
    return Number(readlinkSync(lock).split('-').at(-1));
  } catch {
    return null;
  }
}

/** The process id may belong to another program by now, so its command line is compared. */
function isBrowserOf(processId: number, folder: string, platform: NodeJS.Platform): boolean {
  const argument = `--user-data-dir=${folder}`;
  if (platform === 'darwin') {
    const { stdout } = spawnSync('ps', ['-ww', '-o', 'args=', '-p', String(processId)], { encoding: 'utf8' });
    return [' ', '\n'].some((end) => stdout.includes(argument + end));
  }
  try {
    return readFileSync(`/proc/${processId}/cmdline`, 'utf8').includes(`${argument}\0`);
  } catch {
    // The process has ended, or this is Windows, where the browser itself frees its profile.
    return false;
  }
}
