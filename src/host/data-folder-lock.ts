import { chmodSync, closeSync, existsSync, mkdirSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import Database from 'better-sqlite3';

/**
 * The lock that keeps a second program away from a data folder. The system releases it when the process ends, even in a
 * crash. A second start writes a knock file: a running program deletes it and shows its window, one that is about to
 * end ignores it, and the second start takes the lock over.
 */
interface DataFolderLock {
  /**
   * Calls `answer` at every second start, until the returned function is called. When it returns false, the second
   * start keeps asking.
   */
  onSecondStart: (answer: () => boolean) => () => void;
  release(): void;
}

/** The time that a running program may take to end. It must be longer than that program waits for its browser. */
const OWNER_TIMEOUT_MS = 30_000;

/** The time between two looks of a running program for a knock. */
const LOOK_INTERVAL_MS = 250;

/** Locks a data folder; null when another program uses it and has answered the knock. */
export async function lockDataFolder(
  folder: string,
  timeoutMs = OWNER_TIMEOUT_MS,
): Promise<DataFolderLock | null> {
  const ownerFolder = join(folder, 'owner');
  const knock = join(ownerFolder, 'knock');
  const path = join(ownerFolder, 'lock');
  makePrivate(ownerFolder, path);
  const lock = takeLock(path) ?? (await takeLockAfterOwner(path, knock, timeoutMs));
  if (!lock) return null;
  return {
    onSecondStart(answer) {
      const look = () => existsSync(knock) && answer() && rmSync(knock, { force: true });
      // A timer always works, while other programs may have taken all file watchers that the system allows.
      // `setImmediate` lets a signal that has already come be handled first, since it may end this program.
      const timer = setInterval(() => setImmediate(look), LOOK_INTERVAL_MS).unref();
      // A second start during the start of this program needs no answer: its first window is coming anyway.
      rmSync(knock, { force: true });
      return () => clearInterval(timer);
    },
    release: () => lock.close(),
  };
}

/** Makes the lock private. Another user of the machine could otherwise hold it and keep the writer out. */
function makePrivate(ownerFolder: string, lock: string) {
  mkdirSync(ownerFolder, { recursive: true, mode: 0o700 });
  chmodSync(ownerFolder, 0o700);
  closeSync(openSync(lock, 'a', 0o600));
  chmodSync(lock, 0o600);
}

async function takeLockAfterOwner(path: string, knock: string, timeoutMs: number) {
  writeFileSync(knock, '');
  const deadline = Date.now() + timeoutMs;
  while (Date.now() < deadline) {
    const hasAnswered = !existsSync(knock);
    if (hasAnswered) return null;
    const lock = takeLock(path);
    if (lock) return lock;
    await wait(20);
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
