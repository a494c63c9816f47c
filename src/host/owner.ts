import { chmodSync, closeSync, existsSync, mkdirSync, openSync, rmSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import Database from 'better-sqlite3';

/**
 * A data folder has one owner. The owner holds a lock that the system takes back when the process ends, however it
 * ends; who comes second knocks. An owner that is there takes the knock away; one that is about to end leaves the
 * folder to who knocked.
 */
export interface Ownership {
  /**
   * Hears everybody else who tries to start with this folder, until the returned function is called. Who gets no answer
   * knocks again.
   */
  onKnock: (answer: () => boolean) => () => void;
  release(): void;
}

/** How long an owner may take to end, in milliseconds: longer than it waits for its browser. */
const PATIENCE = 30_000;

const TIME_BETWEEN_KNOCKS = 250;

/** Null when another process (or another program in this one) owns the folder and has heard the knock. */
export async function ownFolder(folder: string, patience = PATIENCE): Promise<Ownership | null> {
  const place = join(folder, 'owner');
  const knock = join(place, 'knock');
  const path = join(place, 'lock');
  keepToOwner(place, path);
  const lock = takeLock(path) ?? (await takeLockAfterOwner(path, knock, patience));
  if (!lock) return null;
  return {
    onKnock(answer) {
      const look = () => existsSync(knock) && answer() && rmSync(knock, { force: true });
      // Signals are heard last: one that has come already may end the owner.
      const watcher = watch(place, () => setImmediate(look));
      // Who knocked before now sees the owner's first window come.
      rmSync(knock, { force: true });
      return () => watcher.close();
    },
    release: () => lock.close(),
  };
}

/** Another user of the machine who can open the lock could hold it, and keep the writer out. */
function keepToOwner(place: string, lock: string) {
  mkdirSync(place, { recursive: true, mode: 0o700 });
  chmodSync(place, 0o700);
  closeSync(openSync(lock, 'a', 0o600));
  chmodSync(lock, 0o600);
}

async function takeLockAfterOwner(path: string, knock: string, patience: number) {
  const start = Date.now();
  for (let knocked = 0; Date.now() - start < patience; await wait(20)) {
    if (knocked && !existsSync(knock)) return null;
    const lock = takeLock(path);
    if (lock) return lock;
    if (Date.now() - knocked < TIME_BETWEEN_KNOCKS) continue;
    knocked = Date.now();
    writeFileSync(knock, '');
  }
  rmSync(knock, { force: true });
  throw new Error(
    'It is running already, but does not answer. Wait a little, or end it with the means of your system, and start it again.',
  );
}

function takeLock(path: string): Database.Database | null {
  const lock = new Database(path, { timeout: 0 });
  try {
    lock.pragma('locking_mode = EXCLUSIVE');
    lock.exec('BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock.close();
    if ((error as { code?: string }).code?.startsWith('SQLITE_BUSY')) return null;
    throw error;
  }
}
