import { readFileSync, readlinkSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** A browser marks the profile that it uses with links of these names. */
const [LOCK, SOCKET, COOKIE] = ['SingletonLock', 'SingletonSocket', 'SingletonCookie'] as const;

/** Until the browser has marked its profile, this file names its process. */
const NOTE = 'started';

/** How long the browser of a program that was killed may take to end, in milliseconds. */
const PATIENCE = 5000;

/**
 * The program that owns the data folder owns the browser's profile in it. A browser that was killed leaves its marks there, and
 * on a machine that bears another name by now the next browser would take them for somebody else's.
 */
export async function freeProfile(folder: string): Promise<void> {
  const start = Date.now();
  for (const holder of [readNote(folder), readHolder(join(folder, LOCK))])
    for (; holder && isBrowserOf(holder, folder); await wait(20))
      if (Date.now() - start > PATIENCE) process.kill(holder, 'SIGKILL');
  removeSocket(join(folder, SOCKET));
  for (const mark of [LOCK, SOCKET, COOKIE]) rmSync(join(folder, mark), { force: true });
}

/** The mark leads to a folder among the machine's temporary ones, which nobody else would remove. */
function removeSocket(mark: string) {
  try {
    const place = dirname(readlinkSync(mark));
    for (const name of [SOCKET, COOKIE]) rmSync(join(place, name), { force: true });
    rmdirSync(place);
  } catch {
    // The browser has ended by itself, or ran on another machine.
  }
}

export function noteBrowser(folder: string, process = 0) {
  writeFileSync(join(folder, NOTE), String(process));
}

function readNote(folder: string): number {
  try {
    return Number(readFileSync(join(folder, NOTE), 'utf8'));
  } catch {
    return 0;
  }
}

/** The process that the mark names as `machine-number`. */
function readHolder(mark: string): number | null {
  try {
    return Number(readlinkSync(mark).split('-').at(-1));
  } catch {
    return null;
  }
}

/** Its number may belong to another process by now. */
function isBrowserOf(holder: number, folder: string): boolean {
  try {
    return readFileSync(`/proc/${holder}/cmdline`, 'utf8').includes(`--user-data-dir=${folder}\0`);
  } catch {
    return false;
  }
}
