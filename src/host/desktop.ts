import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'puppeteer-core';
import { Signal } from '#shared/signal';
import type { BrowserProcess } from './browser-process';
import { type Size, type StartedBrowser, windowArguments } from './browser-start';
import type { DevToolsConnection } from './devtools-connection';
import { findBrowser } from './find-browser';
import { LocalStorageFlush } from './local-storage-flush';
import { MessageFiles } from './message-files';
import { bridgeSource, type HostServices, type Page, type PageHandler } from './page-connection';
import { ORIGIN, servePages } from './page-server';
import { askForPath, askWhereToSave, type PathAsker, type SaveQuestion } from './save-dialog';
import { DesktopWindow, type WindowOptions } from './window';

/** The time limit for the browser to start. */
const START_TIMEOUT_MS = 60_000;

/** The time that the browser may take to end after its last window has closed. */
const END_TIMEOUT_MS = 2000;

interface DesktopOptions {
  browser: StartedBrowser;
  /** The folder of the built pages. */
  pageFolder: string;
  /** The script that every page runs first, and the environment variables that it may see. */
  bridgeScript: string;
  bridgeEnvironment: Record<string, string | undefined>;
  /** Headers of every response to a page. */
  headers: Record<string, string>;
  handler: PageHandler;
}

/** The windows of the program, drawn by a Chromium-family browser that talks to it through a pipe. */
export class Desktop {
  private readonly bridgeSource: string;
  private readonly host: HostServices;
  private readonly browser: BrowserProcess;
  private readonly ready: Promise<void>;
  private readonly windowsById = new Map<string, DesktopWindow>();
  /** The id of the window with which the browser starts. The first `openWindow` uses it. */
  private firstWindow: Promise<string> | undefined;
  private resolveFirstWindow: ((id: string) => void) | undefined;
  /** Windows that are still opening, by the path that identifies their first request. */
  private readonly openingWindows = new Map<string, (id: string) => void>();
  private readonly ended = new Signal<{ exitCode: number | null }>();

  /** The browser has ended, and its windows with it. */
  readonly onEnded = this.ended.subscribe;

  constructor(private readonly options: DesktopOptions) {
    const { profileFolder, process } = options.browser;
    this.bridgeSource = bridgeSource(options.bridgeScript, options.bridgeEnvironment);
    this.browser = process;
    this.host = {
      handler: options.handler,
      messageFiles: new MessageFiles(join(profileFolder, 'Parcels')),
      localStorage: new LocalStorageFlush(profileFolder),
      browser: this.browser.connection.browser,
    };
    this.firstWindow = new Promise((resolve) => {
      this.resolveFirstWindow = resolve;
    });
    this.ready = this.listen();
    // A browser that failed to start is reported by `openWindow`.
    this.ready.then(
      () => this.browser.ended.then(({ exitCode }) => this.handleBrowserEnd(exitCode)),
      () => {},
    );
  }

  get windows(): DesktopWindow[] {
    return [...this.windowsById.values()];
  }

  /** The pages of all windows, and of the layers over them. */
  get pages(): Page[] {
    return this.windows.flatMap((window) => [window, ...window.layers]);
  }

  /** The connection to the browser, for tests and measurements. */
  get connection(): DevToolsConnection {
    return this.browser.connection;
  }

  async openWindow(options: WindowOptions): Promise<DesktopWindow> {
    try {
      return await this.open(options);
    } catch (error) {
      // The writer may have closed the window while it opened. Then the browser ends, and `onEnded` must
      // report that before this error arrives.
      await Promise.race([this.browser.ended, wait(END_TIMEOUT_MS, null, { ref: false })]);
      throw error;
    }
  }

  private async open(options: WindowOptions): Promise<DesktopWindow> {
    const firstWindow = this.claimFirstWindow();
    const attach = async (idPromise: Promise<string>) => {
      const id = await idPromise;
      return { id, session: await this.connection.attach(id) };
    };
    // A starting browser answers slowly, so all commands are sent at once.
    const [{ id, session }] = await Promise.all([
      attach(firstWindow ?? this.ready.then(() => this.newWindow(options))),
      this.ready,
    ]);
    const address = `${ORIGIN}/?window=${randomUUID()}#${options.route ?? '/'}`;
    const window = new DesktopWindow(id, address, session, options, this.host);
    this.windowsById.set(id, window);
    window.onCloseAsked(async () => this.options.browser.backdrop.remember(await window.readLook()));
    const prepared = window.prepare(this.bridgeSource, this.options.browser.backdrop.color);
    await Promise.all([prepared.then(() => window.load(address)), this.applySize(window)]);
    return window;
  }

  private async applySize(window: DesktopWindow) {
    await window.applyInitialSize(this.options.browser.visible ? await window.screenSize() : null);
  }

  /**
   * Asks the writer for the path of a new file; null when they cancel. `ask` is used where the system has no file
   * dialog.
   */
  async askWhereToSave(question: SaveQuestion, ask: PathAsker): Promise<string | null> {
    const answer = this.options.browser.visible ? await askWhereToSave(question) : 'no dialog';
    return answer === 'no dialog' ? askForPath(question, ask) : answer.path;
  }

  async closeWindows() {
    await Promise.all(this.windows.map((window) => window.close()));
    await this.host.localStorage.waitUntilWritten();
  }

  /** Follows every page of the browser and answers all their requests. */
  private async listen() {
    const { browser } = this.connection;
    browser.on('Target.targetCreated', ({ targetInfo }) => this.handleNewPage(targetInfo));
    browser.on('Target.targetDestroyed', ({ targetId }) => this.removeWindow(targetId));
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.windowsById.get(targetId)?.handleCrash({ reason: status, exitCode: errorCode }),
    );
    const { pageFolder, headers } = this.options;
    const listening = Promise.all([
      servePages(browser, {
        pageFolder,
        headers,
        isOwnFrame: (frameId) => this.windows.some((window) => window.pageOf(frameId) !== undefined),
        openingDocument: (frameId, address) => this.openingDocument(frameId, address),
      }),
      browser.send('Target.setDiscoverTargets', { discover: true }),
      // Pages paste with buttons of their own. Without this the browser would ask the writer for permission, and one that
      // does not know this command does.
      browser
        .send('Browser.setPermission', {
          permission: { name: 'clipboard-read' },
          setting: 'granted',
          origin: ORIGIN,
        })
        .catch(() => {}),
    ]).then(
      () => 'listens' as const,
      // The commands fail when the browser ends, and its exit code and log tell why.
      () => this.browser.ended,
    );
    const silence = wait(START_TIMEOUT_MS, 'is silent' as const, { ref: false });
    const outcome = await Promise.race([listening, this.browser.ended, silence]);
    if (outcome === 'is silent') throw new Error('The browser that draws the windows does not answer.');
    if (outcome === 'listens') return;
    // The writer may have closed the first window while the browser started. That is no failure.
    const isClosedByWriter = !this.resolveFirstWindow && outcome.exitCode === 0;
    if (!isClosedByWriter)
      throw new Error(`The browser that draws the windows ended at once: ${reasonOf(outcome)}`);
  }

  private claimFirstWindow(): Promise<string> | undefined {
    const id = this.firstWindow;
    this.firstWindow = undefined;
    return id;
  }

  /**
   * Opens a further window from an existing one, which is quick. Without one, the browser is started a second time and
   * hands the address on.
   */
  private async newWindow(size: Size): Promise<string> {
    const path = `/opening/${randomUUID()}`;
    const opened = new Promise<string>((resolve) => this.openingWindows.set(path, resolve));
    const opener = this.windows.find((window) => window.isResponsive);
    if (opener) {
      // The writer may have chosen another theme since the start.
      this.options.browser.backdrop.remember(await opener.readLook());
      await opener.openAnother(ORIGIN + path, size.width, size.height);
    } else spawn(findBrowser()!, windowArguments(this.options.browser.profileFolder, size, ORIGIN + path));
    return opened;
  }

  /**
   * Recognises the first window. Later ones that the program did not open, such as those of the browser's keyboard
   * shortcuts, are closed. While the program opens a window, a new page may be that one.
   */
  private handleNewPage({ type, targetId, url }: Protocol.Target.TargetInfo) {
    if (type !== 'page' || url.startsWith('devtools:')) return;
    if (this.resolveFirstWindow) {
      this.resolveFirstWindow(targetId);
      this.resolveFirstWindow = undefined;
    } else if (!this.windowsById.has(targetId) && this.openingWindows.size === 0)
      // The window may have closed by itself.
      this.connection.browser.send('Target.closeTarget', { targetId }).catch(() => {});
  }

  /** Recognises a window that `newWindow` has opened by its address. `open` then connects to it and loads its page. */
  private openingDocument(frameId: string, address: URL): string | null {
    const resolveWindow = this.openingWindows.get(address.pathname);
    if (!resolveWindow) return null;
    this.openingWindows.delete(address.pathname);
    resolveWindow(frameId);
    return this.options.browser.backdrop.document;
  }

  private removeWindow(id: string) {
    const window = this.windowsById.get(id);
    this.windowsById.delete(id);
    window?.disconnect();
  }

  private handleBrowserEnd(exitCode: number | null) {
    this.ended.emit({ exitCode });
    for (const id of [...this.windowsById.keys()]) this.removeWindow(id);
  }
}

/** An error in the browser's log: `[process:thread:time:LEVEL:file:line] words`. */
const LOGGED_ERROR = /^\[[^\]]*:(ERROR|FATAL):([^\]]*)\] (.*)$/;

/** Errors that are logged on every machine without D-Bus, and whenever the browser ends. */
const HARMLESS_SOURCE = /^(dbus|content\/.*zygote)/;

function reasonOf({ exitCode, errorOutput }: { exitCode: number | null; errorOutput: string }): string {
  const lines = errorOutput.trim().split('\n');
  const errors = lines
    .map((line) => LOGGED_ERROR.exec(line) ?? [])
    .filter(([, level, file]) => level === 'FATAL' || (file && !HARMLESS_SOURCE.test(file)));
  const [, , , message] = errors.find(([, level]) => level === 'FATAL') ?? errors[0] ?? [];
  const lastLine = lines.filter((line) => !LOGGED_ERROR.test(line)).at(-1);
  return message || lastLine || (exitCode === null ? 'it was killed' : `exit status ${exitCode}`);
}
