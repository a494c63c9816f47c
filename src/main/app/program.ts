import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import {
  applicationDataFolder,
  applicationLogsFolder,
  Desktop,
  freeProfile,
  ownFolder,
  programFolder,
  programVersion,
  Updater,
} from '#host';
import { Signal } from '#shared/signal';
import {
  type Environment,
  loadEnvironment,
  resolveAppDataDirName,
  resolveReleaseKey,
  resolveUpdateFeed,
  shouldShowWindows,
} from '../storage/environment';
import { flushLog, initLogging, logger } from '../storage/logging';
import { startCrashReporting } from './crash-reports';
import { installProcessErrorHandlers } from './faults';
import { serveFloaterOverlay } from './floaters/channels';
import { FloaterOverlay } from './floaters/overlay';
import { serveLastWords } from './last-words';
import { Router } from './router';
import { serveUpdates, Updates } from './updates';
import { MAIN_WINDOW, ProgramWindows, serveWindowControls } from './windows';

const log = logger.child('MAIN');

/** Pages load nothing but what the program itself serves, and run no script of anybody else's. */
const PAGE_HEADERS = {
  'Content-Security-Policy':
    "default-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data:; script-src 'self' ",
};

const SCRIPTED_WINDOW_DELAY = 300;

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
 */
export async function startProgram(options: ProgramOptions = {}): Promise<Program | null> {
  // The room for what is thrown away again would grow to a fifth of all that the program holds, and stay.
  setFlagsFromString('--semi-space-growth-factor=1');
  const environment = loadEnvironment();
  // The browser starts first. What is logged before the log is open waits for it.
  const logIsOpen = nextTurn().then(() => openLog(environment));
  const endings: Ending[] = [flushLog];
  try {
    const dataFolder = options.dataFolder ?? usualDataFolder(endings);
    mkdirSync(dataFolder, { recursive: true });
    const ownership = await ownFolder(dataFolder);
    if (!ownership) return null;
    endings.push(ownership.release);
    refuseOtherFiles(dataFolder);
    await freeProfile(profileFolder(dataFolder));
    const program = new Program({ ...options, dataFolder, endings });
    endings.push(ownership.onKnock(() => program.windows.comeForward()));
    await logIsOpen;
    await options.watch?.(program.desktop);
    // What fails because the writer ends the program meanwhile is no failed start.
    const start = program.start().catch((error) => {
      if (!program.isQuitting) throw error;
    });
    await Promise.race([start, program.ended]);
    if (program.hasLostBrowser) throw new Error('The browser that draws the windows has ended.');
    return program;
  } catch (error) {
    await logIsOpen;
    log.fatal('The program could not start.', error);
    await runEndings(endings);
    throw error;
  }
}

async function openLog({ mode, path }: Environment) {
  await initLogging({ logsDirectory: applicationLogsFolder(), processKind: 'main' });
  log.info('Environment configuration loaded', {
    mode,
    envFile: path ?? null,
    appDataDirName: resolveAppDataDirName(),
    envValue: process.env.TAMBERLYN_APP_DATA_DIR_NAME ?? null,
    windowVisibleEnv: process.env.TAMBERLYN_WINDOW_VISIBLE ?? null,
    showMainWindow: shouldShowWindows(),
    updatesBaseUrl: resolveUpdateFeed().baseUrl,
    appVersion: programVersion(),
  });
}

/** What every SQLite file begins with. A new one is empty. */
const DATABASE_MARK = 'SQLite format 3\0';

/** Stands beside the database once that has been filled. */
const filledMark = (dataFolder: string) => join(dataFolder, 'owner', 'filled');
const profileFolder = (dataFolder: string) => join(dataFolder, 'browser');

/** Found out before a window opens. A start that broke off may have left an empty file; a writer's work never does. */
function refuseOtherFiles(dataFolder: string) {
  const path = join(dataFolder, 'app.db');
  if (!existsSync(path)) return;
  if (statSync(path).size === 0) {
    if (!existsSync(filledMark(dataFolder))) return;
    throw new Error(
      `${path} held your novels and is empty now. Put a copy in its place, or remove the file to begin anew.`,
    );
  }
  const mark = Buffer.alloc(DATABASE_MARK.length);
  const file = openSync(path, 'r');
  readSync(file, mark);
  closeSync(file);
  if (mark.toString('latin1') !== DATABASE_MARK) throw new Error(`This file is no database: ${path}`);
}

type Ending = () => unknown;

/** What was opened last ends first. */
async function runEndings(endings: Ending[]) {
  for (const end of endings.splice(0).reverse()) await end();
}

function usualDataFolder(endings: Ending[]): string {
  if (process.env.E2E !== '1') return join(applicationDataFolder(), resolveAppDataDirName());
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-'));
  endings.push(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

type Settings = ProgramOptions & { dataFolder: string; endings: Ending[] };

/** One run of the program, from its first window to its end. */
export class Program {
  private readonly isScripted = process.env.E2E === '1';
  private readonly endings: Ending[];
  private readonly willQuit = new Signal();
  private readonly hasEnded = new Signal();
  private readonly updater: Updater;
  private readonly startedAt = Date.now();
  private windowOpening: Promise<void> | undefined;
  private isStarted = false;
  private installsUpdate = false;
  readonly router = new Router();
  readonly desktop: Desktop;
  readonly windows: ProgramWindows;
  readonly dataFolder: string;
  readonly ended: Promise<void>;
  isQuitting = false;
  /** The browser broke down, and the program ends for that. */
  hasLostBrowser = false;

  constructor({ dataFolder, pageFolder, quitOn = [], endings }: Settings) {
    this.dataFolder = dataFolder;
    this.endings = endings;
    this.ended = new Promise((resolve) => this.hasEnded.subscribe(resolve));
    this.updater = new Updater({
      programFolder: programFolder(),
      downloadFolder: join(dataFolder, 'updates'),
      version: programVersion(),
      releaseKey: resolveReleaseKey(),
    });
    this.mindSignals(quitOn);
    this.endings.push(installProcessErrorHandlers(startCrashReporting(this.router, programVersion())));
    this.desktop = this.openDesktop(pageFolder);
    this.windows = new ProgramWindows({
      desktop: this.desktop,
      isStarted: () => this.isStarted,
      quitApp: () => this.quit(),
      onStay: () => {
        this.installsUpdate = false;
      },
      onAllClosed: () => process.platform !== 'darwin' && this.quit(),
    });
  }

  /** The browser has begun to start by now: the rest of the program loads in the meantime. */
  async start() {
    const [{ initializeDatabase }, { seeds }, { composeServices }] = await Promise.all([
      import('../storage/database'),
      import('./seeds'),
      import('./services'),
    ]);
    const { db, sqlite } = await initializeDatabase({
      dataFolder: this.dataFolder,
      migrationsFolder: join(programFolder(), 'resources', 'migrations'),
      seeds,
    });
    this.endings.push(() => sqlite.close());
    writeFileSync(filledMark(this.dataFolder), '');
    serveWindowControls(this.router, this.windows);
    this.endings.push(serveLastWords(this.router));
    serveFloaterOverlay(this.router, new FloaterOverlay(this.windows), this.windows);
    const updates = this.buildUpdates();
    serveUpdates(this.router, updates);
    const composed = composeServices({
      db,
      sqlite,
      router: this.router,
      desktop: this.desktop,
      windows: this.windows,
      broadcast: this.windows.broadcast,
      dataFolder: this.dataFolder,
      startedAt: this.startedAt,
      isScripted: this.isScripted,
      isQuitting: () => this.isQuitting,
      onWillQuit: this.willQuit.subscribe,
      openMainWindowOnce: () => this.openMainWindowOnce(),
    });
    // A writer who closes the window while the program waits for something ends the start.
    await Promise.race([composed, this.ended]);
    this.isStarted = true;
    if (this.isQuitting) return;
    updates.triggerAutoUpdate('startup');
    await this.openMainWindowOnce();
  }

  openMainWindowOnce(): Promise<void> {
    this.windowOpening ??= this.openMainWindow().finally(() => {
      this.windowOpening = undefined;
    });
    return this.windowOpening;
  }

  private async openMainWindow() {
    if (this.isScripted && !this.windows.main) await wait(SCRIPTED_WINDOW_DELAY);
    await this.windows.createMainWindow();
  }

  /** Quits as soon as the page has saved. */
  quit() {
    if (this.isQuitting || this.windows.closing.handleBeforeQuit()) return;
    this.end();
  }

  /** Ends without asking the page. */
  end(): Promise<void> {
    if (!this.isQuitting) this.leave();
    return this.ended;
  }

  private openDesktop(pageFolder = join(programFolder(), 'dist', 'page')): Desktop {
    const { E2E, E2E_TEST_BUILD, NODE_ENV } = process.env;
    const scale = Number(this.isScripted ? process.env.TAMBERLYN_E2E_DEVICE_SCALE_FACTOR : undefined);
    const desktop = new Desktop({
      profileFolder: profileFolder(this.dataFolder),
      pageFolder,
      bridgeScript: readFileSync(join(programFolder(), 'dist', 'bridge.js'), 'utf8'),
      bridgeEnvironment: { E2E, E2E_TEST_BUILD, NODE_ENV },
      headers: PAGE_HEADERS,
      answers: this.router,
      firstWindow: MAIN_WINDOW,
      visible: shouldShowWindows(),
      scale: scale > 0 && Number.isFinite(scale) ? scale : undefined,
      log,
    });
    this.endings.push(() => desktop.close());
    desktop.onEnded(({ exitCode }) => {
      this.hasLostBrowser = !this.isQuitting && exitCode !== 0;
      if (!this.isQuitting && desktop.windows.length > 0)
        log.error('Child process terminated unexpectedly.', { type: 'browser', reason: 'ended', exitCode });
      queueMicrotask(() => this.quit());
    });
    return desktop;
  }

  private buildUpdates(): Updates {
    const updates = new Updates({
      baseUrl: resolveUpdateFeed().baseUrl,
      platform: process.platform,
      arch: process.arch,
      version: programVersion(),
      isScripted: this.isScripted,
      updater: this.updater,
      broadcast: this.windows.broadcast,
      quitAndInstall: () => {
        this.installsUpdate = true;
        this.quit();
      },
    });
    this.willQuit.subscribe(() => updates.stop());
    return updates;
  }

  /** The writer wants the program back in any case: an update that cannot be installed leaves the old one. */
  private async startNextRelease() {
    try {
      await this.updater.install();
    } catch (error) {
      log.error('Failed to quit and install update', error);
      flushLog();
    }
    this.updater.restart();
  }

  private mindSignals(signals: NodeJS.Signals[]) {
    const quit = () => this.quit();
    for (const signal of signals) process.on(signal, quit);
    this.endings.push(() => {
      for (const signal of signals) process.off(signal, quit);
    });
  }

  private async leave() {
    this.isQuitting = true;
    this.windows.closing.handleWillQuit();
    this.willQuit.emit();
    await runEndings(this.endings);
    if (this.installsUpdate) await this.startNextRelease();
    this.hasEnded.emit();
  }
}
