import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { applicationDataFolder, type Desktop, lockDataFolder, startBrowser, unlockProfile } from '#host';
import {
  type Environment,
  loadEnvironment,
  resolveAppDataDirName,
  shouldShowWindows,
} from '../storage/environment';
import { type CleanupTask, runCleanup } from './cleanup';
import { prepareDatabase, refuseInvalidFile } from './database-file';
import { MAIN_WINDOW } from './main-window';
import type { Program } from './program';

export interface ProgramOptions {
  /** The folder for all data. By default it is in the system's application data. */
  dataFolder?: string;
  /** The folder of the built pages. */
  pageFolder?: string;
  /** System signals that quit the program. */
  quitOn?: NodeJS.Signals[];
  /** Called before the first page loads, for tests and measurements. */
  watch?: (desktop: Desktop) => Promise<unknown>;
}

/**
 * Starts the program and resolves when its window is open. Returns null if the program is already running; its window
 * comes to the front then. If the start fails, everything is closed again.
 *
 * The browser takes the longest to start. So this module imports only what is needed before that.
 */
export async function startProgram(options: ProgramOptions = {}): Promise<Program | null> {
  // By default V8 lets the memory for short-lived objects grow to a fifth of the whole heap, and keeps it.
  setFlagsFromString('--semi-space-growth-factor=1');
  const environment = loadEnvironment();
  let log: ReturnType<typeof openLog> | undefined;
  const openLogOnce = () => {
    log ??= openLog(environment);
    return log;
  };
  const cleanupTasks: CleanupTask[] = [async () => (await log)?.flush()];
  try {
    const dataFolder = options.dataFolder ?? defaultDataFolder(cleanupTasks);
    mkdirSync(dataFolder, { recursive: true });
    const ownership = await lockDataFolder(dataFolder);
    if (!ownership) return null;
    cleanupTasks.push(ownership.release);
    refuseInvalidFile(dataFolder);
    const browserOpening = openBrowser(dataFolder);
    // A browser that could not start needs no closing. Its error is thrown below.
    cleanupTasks.push(() => browserOpening.then((browser) => browser.process.close()).catch(() => {}));
    // A scripted run has its database in memory.
    const hasDatabaseFile = process.env.E2E !== '1';
    const [browser, { Program }] = await Promise.all([
      browserOpening,
      import('./program'),
      openLogOnce(),
      hasDatabaseFile && prepareDatabase(dataFolder),
    ]);
    const program = new Program({ ...options, dataFolder, browser, cleanupTasks });
    cleanupTasks.push(
      ownership.onSecondStart(() => !program.isQuitting && program.windows.handleSecondStart()),
    );
    await options.watch?.(program.desktop);
    // If the writer quits the program during the start, errors are expected.
    const start = program.start().catch((error) => {
      if (!program.isQuitting) throw error;
    });
    await Promise.race([start, program.ended]);
    if (program.hasLostBrowser) throw new Error('The browser that draws the windows has ended.');
    return program;
  } catch (error) {
    const { main } = await openLogOnce();
    main.fatal('The program could not start.', error);
    await runCleanup(cleanupTasks);
    throw error;
  }
}

async function openLog(environment: Environment) {
  const log = await import('./log');
  return log.openLog(environment);
}

async function openBrowser(dataFolder: string) {
  const profileFolder = join(dataFolder, 'browser');
  await unlockProfile(profileFolder);
  const { E2E, TAMBERLYN_E2E_DEVICE_SCALE_FACTOR } = process.env;
  const scale = E2E === '1' ? Number(TAMBERLYN_E2E_DEVICE_SCALE_FACTOR) : 0;
  return startBrowser({
    profileFolder,
    firstWindow: MAIN_WINDOW,
    visible: shouldShowWindows(),
    scale: scale > 0 && Number.isFinite(scale) ? scale : undefined,
  });
}

function defaultDataFolder(cleanupTasks: CleanupTask[]): string {
  if (process.env.E2E !== '1') return join(applicationDataFolder(), resolveAppDataDirName());
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-'));
  cleanupTasks.push(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
