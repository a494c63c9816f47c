import { mkdirSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { Signal } from './signal';

/**
 * A data folder has one owner. The owner holds a lock that the system takes back when the process ends, however it
 * ends; who comes second knocks and leaves.
 */
export interface Ownership {
  /** Somebody else tried to start with this folder. */
  onKnock: (listener: () => void) => () => void;
  release(): void;
}

/** Null when another process (or another program in this one) owns the folder; the owner is then told. */
export function ownFolder(folder: string): Ownership | null {
  const place = join(folder, 'owner');
  mkdirSync(place, { recursive: true });
  const knocks = join(place, 'knock');
  const lock = takeLock(join(place, 'lock'));
  if (!lock) {
    writeFileSync(knocks, String(Date.now()));
    return null;
  }
  const knocked = new Signal();
  const watcher = watch(place, (_event, name) => {
    if (name === 'knock') knocked.emit();
  });
  return {
    onKnock: knocked.subscribe,
    release() {
      watcher.close();
      lock.close();
    },
  };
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
