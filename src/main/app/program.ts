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
import { prepareDatabase, refuseOtherFiles } from './database-file';
import { type Ending, runEndings } from './endings';
import { MAIN_WINDOW } from './main-window';
import type { Program } from './run';

export interface ProgramOptions {
  /** Where everything is kept; by default this program's folder among the system's application data. */
  dataFolder?: string;
  /** Where the built pages lie. */
  pageFolder?: string;
  /** Signals of the system that ask the program to quit. */
  quitOn?: NodeJS.Signals[];
  /** Sees the browser before the first page loads, for tests and measurements. */
  watch?: (desktop: Desktop) => Promise<unknown>;
}

/**
 * Starts the program and resolves when its window is open. Null when the data folder has an owner already, whose
 * window then comes forward. A start that fails leaves nothing open.
 *
 * The browser takes longest to come up. So this module loads what must be sure before it starts, and nothing else.
 */
export async function startProgram(options: ProgramOptions = {}): Promise<Program | null> {
  // The room for what is thrown away again would grow to a fifth of all that the program holds, and stay.
  setFlagsFromString('--semi-space-growth-factor=1');
  const environment = loadEnvironment();
  let log: ReturnType<typeof openLog> | undefined;
  const openLogOnce = () => {
    log ??= openLog(environment);
    return log;
  };
  const endings: Ending[] = [async () => (await log)?.flush()];
  try {
    const dataFolder = options.dataFolder ?? usualDataFolder(endings);
    mkdirSync(dataFolder, { recursive: true });
    const ownership = await lockDataFolder(dataFolder);
    if (!ownership) return null;
    endings.push(ownership.release);
    refuseOtherFiles(dataFolder);
    const opening = openBrowser(dataFolder);
    endings.push(() => opening.then((browser) => browser.process.close()).catch(() => {}));
    const [browser, { Program }] = await Promise.all([
      opening,
      import('./run'),
      openLogOnce(),
      process.env.E2E !== '1' && prepareDatabase(dataFolder),
    ]);
    const program = new Program({ ...options, dataFolder, browser, endings });
    endings.push(ownership.onSecondStart(() => !program.isQuitting && program.windows.answerKnock()));
    await options.watch?.(program.desktop);
    // What fails because the writer ends the program meanwhile is no failed start.
    const start = program.start().catch((error) => {
      if (!program.isQuitting) throw error;
    });
    await Promise.race([start, program.ended]);
    if (program.hasLostBrowser) throw new Error('The browser that draws the windows has ended.');
    return program;
  } catch (error) {
    const { main } = await openLogOnce();
    main.fatal('The program could not start.', error);
    await runEndings(endings);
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

function usualDataFolder(endings: Ending[]): string {
  if (process.env.E2E !== '1') return join(applicationDataFolder(), resolveAppDataDirName());
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-'));
  endings.push(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
