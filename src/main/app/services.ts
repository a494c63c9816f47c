import type Sqlite from 'better-sqlite3';
import { type Desktop, programVersion } from '#host';
import * as channels from '#shared/channels/index';
import type { SearchIndexStatus } from '#shared/records/search';
import type { Database } from '../storage/database';
import type { Router } from './router';
import type { Broadcast } from './sending';
import type { ProgramWindows } from './windows';

/** What the running program offers to the services that are built on it. */
export interface Ground {
  db: Database;
  sqlite: Sqlite.Database;
  router: Router;
  desktop: Desktop;
  windows: ProgramWindows;
  broadcast: Broadcast;
  dataFolder: string;
  /** When the program started, in milliseconds. */
  startedAt: number;
  isScripted: boolean;
  isQuitting: () => boolean;
  onWillQuit: (listener: () => void) => () => void;
  /** Opens the main window before everything stands, for a start that takes long. */
  openMainWindowOnce: () => Promise<void>;
}

/** Builds every service and serves its channels. */
export async function composeServices({ router, broadcast }: Ground) {
  let status: SearchIndexStatus = {
    phase: 'booting',
    progress: null,
    error: null,
    updatedAt: new Date().toISOString(),
  };
  router.answer(channels.searchIndex.getStatus, () => status);
  router.answer(channels.appInfo.getInfo, () => ({
    version: programVersion(),
    platform: process.platform,
    arch: process.arch,
  }));

  status = { ...status, phase: 'ready', updatedAt: new Date().toISOString() };
  broadcast(channels.searchIndex.onStatus, status);
}
