import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import { Desktop, programFolder, programVersion, type StartedBrowser, Updater } from '#host';
import { Signal } from '#shared/signal';
import { resolveReleaseKey, resolveUpdateFeed, shouldShowWindows } from '../storage/environment';
import { flushLog, logger } from '../storage/logging';
import { type CleanupTask, runCleanup } from './cleanup';
import { servePageCrashes } from './crash-reports';
import { writeClosedMarker, writeFilledMarker } from './database-file';
import { serveFloaterOverlay } from './floaters/channels';
import { FloaterOverlay } from './floaters/overlay';
import { installProcessErrorHandlers } from './process-errors';
import { Router } from './router';
import type { ProgramOptions } from './start-program';
import { UnsentRequests } from './unsent-requests';
import { serveUpdates, Updates } from './updates';
import { ProgramWindows, serveWindowControls } from './windows';

const log = logger.child('MAIN');

/** Pages may load only files that the program serves, and may not run inline or remote scripts. */
const PAGE_HEADERS = {
  'Content-Security-Policy':
    "default-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data:; script-src 'self' ",
};

/** The delay of the main window in a scripted run, in milliseconds. External test runners expect it. */
const SCRIPTED_WINDOW_DELAY = 300;

interface RunOptions extends Pick<ProgramOptions, 'pageFolder' | 'quitOn'> {
  dataFolder: string;
  browser: StartedBrowser;
  /** Tasks for the end of the program. They run in reverse order. */
  cleanupTasks: CleanupTask[];
}

/** A run of the program, from its first window to its end. */
export class Program {
  private readonly isScripted = process.env.E2E === '1';
  private readonly cleanupTasks: CleanupTask[];
  private readonly willQuit = new Signal();
  private readonly hasEnded = new Signal();
  private readonly updater: Updater;
  private readonly startedAt = Date.now();
  private isStarted = false;
  private installsUpdate = false;
  private databaseCleanup: CleanupTask = () => {};
  readonly router = new Router();
  readonly desktop: Desktop;
  readonly windows: ProgramWindows;
  readonly dataFolder: string;
  readonly ended: Promise<void>;
  isQuitting = false;
  /** Whether the program ends because the browser has died, and not because the writer or the system asked for it. */
  hasLostBrowser = false;
  /** Whether something that was typed last could not be saved. */
  hasLostText = false;

  constructor({ dataFolder, pageFolder, quitOn = [], browser, cleanupTasks }: RunOptions) {
    this.dataFolder = dataFolder;
    this.cleanupTasks = cleanupTasks;
    this.ended = new Promise((resolve) => this.hasEnded.subscribe(resolve));
    this.updater = new Updater({
      programFolder: programFolder(),
      downloadFolder: join(dataFolder, 'updates'),
      version: programVersion(),
      releaseKey: resolveReleaseKey(),
    });
    // These handlers stay until the end. Otherwise a second signal or an error would interrupt the cleanup.
    this.cleanupTasks.unshift(this.quitOnSignals(quitOn), installProcessErrorHandlers());
    // The database closes after the windows: until then, their pages still load from it.
    this.cleanupTasks.push(() => this.databaseCleanup());
    this.desktop = this.openDesktop(browser, pageFolder);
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

  async start() {
    serveWindowControls(this.router, this.windows);
    servePageCrashes(this.router);
    // The page loads while the services do. Its requests wait for their handlers.
    const windowOpening = this.openMainWindowOnce();
    // An error is thrown below, where the start waits for the window. Until then it must not count as unhandled.
    windowOpening.catch(() => {});
    const [{ closeDatabase, shrinkDatabase, initializeDatabase }, { seeds }, { composeServices }] =
      await Promise.all([import('../storage/database'), import('./seeds'), import('./services')]);
    // The browser's answers are handled between the steps of the start, so that the page begins to load early.
    await nextTurn();
    if (this.isQuitting) return;
    const databaseOpening = initializeDatabase({
      dataFolder: this.dataFolder,
      migrationsFolder: join(programFolder(), 'resources', 'migrations'),
      seeds,
    });
    // Filling a new database takes a while. If the program ends meanwhile, it is closed when that is done.
    this.databaseCleanup = () =>
      databaseOpening.then(
        ({ sqlite }) => {
          closeDatabase(sqlite);
          if (sqlite.memory) return;
          shrinkDatabase(this.dataFolder);
          if (!this.router.hasFoundDamage) writeClosedMarker(this.dataFolder);
        },
        () => {
          // A database that could not be opened needs no closing.
        },
      );
    const { db } = await databaseOpening;
    await nextTurn();
    // From now on, a start refuses an empty database file: its novels are lost.
    writeFilledMarker(this.dataFolder);
    if (this.isQuitting) return;
    const unsentRequests = new UnsentRequests(this.router);
    this.cleanupTasks.push(async () => {
      await unsentRequests.saveAll();
      this.hasLostText = unsentRequests.hasLostText;
    });
    serveFloaterOverlay(this.router, new FloaterOverlay(this.windows), this.windows);
    const updates = this.buildUpdates();
    serveUpdates(this.router, updates);
    const composed = composeServices({
      db,
      router: this.router,
      desktop: this.desktop,
      windows: this.windows,
      broadcast: this.windows.broadcast,
      dataFolder: this.dataFolder,
      startedAt: this.startedAt,
      unsentRequests,
      isScripted: this.isScripted,
      isQuitting: () => this.isQuitting,
      onWillQuit: this.willQuit.subscribe,
      openMainWindowOnce: () => this.openMainWindowOnce(),
    });
    // If the writer closes the window during the start, the program does not wait for the services.
    await Promise.race([composed, this.ended]);
    this.isStarted = true;
    if (this.isQuitting) return;
    updates.triggerAutoUpdate('startup');
    await windowOpening;
  }

  /** Opens the main window, unless it is open or opening. */
  async openMainWindowOnce() {
    if (this.isScripted && !this.windows.main) await wait(SCRIPTED_WINDOW_DELAY);
    await this.windows.createMainWindow();
  }

  /** Quits after the page has saved. */
  quit() {
    if (this.isQuitting || this.windows.closing.handleBeforeQuit()) return;
    this.end();
  }

  /** Quits without asking the page. */
  end(): Promise<void> {
    if (!this.isQuitting) this.cleanUp();
    return this.ended;
  }

  private openDesktop(browser: StartedBrowser, pageFolder = join(programFolder(), 'dist', 'page')): Desktop {
    const { E2E, E2E_TEST_BUILD, NODE_ENV } = process.env;
    if (shouldShowWindows() && !browser.visible) log.warn('There is no display: the windows stay invisible.');
    const desktop = new Desktop({
      browser,
      pageFolder,
      bridgeScript: readFileSync(join(programFolder(), 'dist', 'bridge.js'), 'utf8'),
      bridgeEnvironment: { E2E, E2E_TEST_BUILD, NODE_ENV },
      headers: PAGE_HEADERS,
      handler: this.router,
    });
    this.cleanupTasks.push(() => desktop.closeWindows());
    desktop.onEnded(({ exitCode }) => {
      const { closeRequestInFlight, allowWindowClose } = this.windows.closing.getState();
      // A browser that the system or the writer ends has the exit code 0.
      const isAskedFor = this.isQuitting || closeRequestInFlight || allowWindowClose || exitCode === 0;
      this.hasLostBrowser = !isAskedFor;
      if (!this.isQuitting && desktop.windows.length > 0)
        log.error('Child process terminated unexpectedly.', { type: 'browser', reason: 'ended', exitCode });
      // The desktop removes its windows right after this event. `quit` would ask their pages otherwise.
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

  /** Installs the update and restarts the program. If the installation fails, the old version is started. */
  private async startNextRelease() {
    try {
      await this.updater.install();
    } catch (error) {
      log.error('Failed to quit and install update', error);
      flushLog();
    }
    this.updater.restart();
  }

  private quitOnSignals(signals: NodeJS.Signals[]): CleanupTask {
    const quit = () => this.quit();
    for (const signal of signals) process.on(signal, quit);
    return () => {
      for (const signal of signals) process.off(signal, quit);
    };
  }

  private async cleanUp() {
    this.isQuitting = true;
    this.windows.closing.handleWillQuit();
    this.willQuit.emit();
    await runCleanup(this.cleanupTasks);
    if (this.installsUpdate) await this.startNextRelease();
    this.hasEnded.emit();
  }
}
