import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'puppeteer-core';
import { Signal } from '#shared/signal';
import { Backdrop } from './backdrop';
import { findBrowser } from './browser';
import type { BrowserProcess } from './browser-process';
import { type Size, type StartedBrowser, windowArguments } from './browser-start';
import type { DebuggingLine } from './debugging';
import { type Answers, bridgeSource, type LineEnd, type Page } from './line';
import { PageMemory } from './page-memory';
import { ORIGIN, servePages, type Welcome } from './page-server';
import { Parcels } from './parcels';
import { askForPath, askWhereToSave, type PathAsker, type SaveQuestion } from './save-dialog';
import { DesktopWindow, type WindowOptions } from './window';

/** How long a browser may take to come up, in milliseconds. */
const PATIENCE = 60_000;

/** How long it may take to end after its last window, in milliseconds. */
const WAY_OUT = 2000;

export interface DesktopOptions {
  browser: StartedBrowser;
  /** Where the built pages lie. */
  pageFolder: string;
  /** The script that every page runs first, and what it may know of the program's environment. */
  bridgeScript: string;
  bridgeEnvironment: Record<string, string | undefined>;
  /** Sent with every answer to a page. */
  headers: Record<string, string>;
  answers: Answers;
}

/** The windows of the program, drawn by a Chromium-family browser that talks to it through a pipe. */
export class Desktop {
  private readonly options: DesktopOptions;
  private readonly bridgeSource: string;
  private readonly end: LineEnd;
  private readonly backdrop: Backdrop;
  private readonly browser: BrowserProcess;
  private readonly ready: Promise<void>;
  private readonly windowsById = new Map<string, DesktopWindow>();
  /** The window that comes with the browser, until somebody takes it. */
  private first: Promise<string> | undefined;
  private greetFirst: ((id: string) => void) | undefined;
  /** Windows that were asked for and have not come yet, by the path that they will ask for. */
  private readonly awaited = new Map<string, (id: string) => void>();
  private readonly ended = new Signal<{ exitCode: number | null }>();

  /** The browser is gone, and with it go the windows that were still open. */
  readonly onEnded = this.ended.subscribe;

  constructor(options: DesktopOptions) {
    this.options = options;
    const { profileFolder, process } = options.browser;
    this.bridgeSource = bridgeSource(options.bridgeScript, options.bridgeEnvironment);
    this.backdrop = new Backdrop(profileFolder);
    this.browser = process;
    this.end = {
      answers: options.answers,
      parcels: new Parcels(join(profileFolder, 'Parcels')),
      memory: new PageMemory(profileFolder),
      browser: this.browser.line.browser,
    };
    this.first = new Promise((greet) => {
      this.greetFirst = greet;
    });
    this.ready = this.listen();
    // That a browser never came up is told where the first window is opened.
    this.ready.then(
      () => this.browser.ended.then(({ exitCode }) => this.leave(exitCode)),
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

  /** The line to the browser, for tests and measurements. */
  get line(): DebuggingLine {
    return this.browser.line;
  }

  async openWindow(options: WindowOptions): Promise<DesktopWindow> {
    try {
      return await this.open(options);
    } catch (error) {
      // The writer may have closed it already, and the browser ends with its only window.
      await Promise.race([this.browser.ended, wait(WAY_OUT, null, { ref: false })]);
      throw error;
    }
  }

  private async open(options: WindowOptions): Promise<DesktopWindow> {
    const first = this.takeFirst();
    const attach = async (coming: Promise<string>) => {
      const id = await coming;
      return { id, session: await this.line.attach(id) };
    };
    // The browser that comes up answers slowly: whatever can be asked at once does not wait for another answer.
    const [{ id, session }] = await Promise.all([
      attach(first ?? this.ready.then(() => this.newWindow(options))),
      this.ready,
    ]);
    const address = `${ORIGIN}/?window=${randomUUID()}#${options.route ?? '/'}`;
    const window = new DesktopWindow(id, address, session, options, this.end);
    this.windowsById.set(id, window);
    window.onCloseAsked(async () => this.backdrop.remember(await window.readColor()));
    const prepared = window.prepare(this.bridgeSource, this.backdrop.color);
    await Promise.all([prepared.then(() => window.load(address)), this.takeSize(window)]);
    return window;
  }

  private async takeSize(window: DesktopWindow) {
    await window.takeSize(this.options.browser.visible ? await window.screenSize() : null);
  }

  /**
   * Where the writer wants a file to go; null when the question was closed without an answer. Where the system has no
   * dialog for it, `ask` has one.
   */
  async askWhereToSave(question: SaveQuestion, ask: PathAsker): Promise<string | null> {
    const answer = this.options.browser.visible ? await askWhereToSave(question) : 'no dialog';
    return answer === 'no dialog' ? askForPath(question, ask) : answer.path;
  }

  async closeWindows() {
    await Promise.all(this.windows.map((window) => window.close()));
    await this.end.memory.writtenDown();
  }

  /** Every page of the browser, and every request of every page, passes here. */
  private async listen() {
    const { browser } = this.line;
    browser.on('Target.targetCreated', ({ targetInfo }) => this.mindNewTarget(targetInfo));
    browser.on('Target.targetDestroyed', ({ targetId }) => this.forget(targetId));
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.windowsById.get(targetId)?.crash({ reason: status, exitCode: errorCode }),
    );
    const { pageFolder, headers } = this.options;
    const listening = Promise.all([
      servePages(browser, {
        pageFolder,
        headers,
        backdrop: this.backdrop,
        welcome: (...visit) => this.welcome(...visit),
      }),
      browser.send('Target.setDiscoverTargets', { discover: true }),
      // A page that has a button for it need not ask the writer again.
      browser
        .send('Browser.setPermission', {
          permission: { name: 'clipboard-read' },
          setting: 'granted',
          origin: ORIGIN,
        })
        .catch(() => {}),
    ]).then(
      () => 'listens',
      () => this.browser.ended,
    );
    const silence = wait(PATIENCE, 'is silent', { ref: false });
    const outcome = await Promise.race([listening, this.browser.ended, silence]);
    if (outcome === 'is silent') throw new Error('The browser that draws the windows does not answer.');
    const isClosed = !this.greetFirst && typeof outcome === 'object' && outcome.exitCode === 0;
    if (typeof outcome === 'object' && !isClosed)
      throw new Error(`The browser that draws the windows ended at once: ${reasonOf(outcome)}`);
  }

  private takeFirst(): Promise<string> | undefined {
    const first = this.first;
    this.first = undefined;
    return first;
  }

  /** A window opened from another one comes up at once; without one, a second start of the browser brings it. */
  private async newWindow(size: Size): Promise<string> {
    const path = `/opening/${randomUUID()}`;
    const come = new Promise<string>((resolve) => this.awaited.set(path, resolve));
    const opener = this.windows.find((window) => window.isResponsive);
    if (opener) await opener.openAnother(ORIGIN + path, size.width, size.height);
    else spawn(findBrowser()!, windowArguments(this.options.browser.profileFolder, size, ORIGIN + path));
    return come;
  }

  /** A window that the program did not ask for, by a key or by a page, goes again. */
  private mindNewTarget({ type, targetId, url }: Protocol.Target.TargetInfo) {
    if (type !== 'page' || url.startsWith('devtools:')) return;
    if (this.greetFirst) {
      this.greetFirst(targetId);
      this.greetFirst = undefined;
    } else if (!this.windowsById.has(targetId) && this.awaited.size === 0)
      this.line.browser.send('Target.closeTarget', { targetId }).catch(() => {});
  }

  /** Documents go only into frames that the program opened. */
  private welcome(frame: string, address: URL): Welcome {
    if (this.windows.some((window) => window.pageOf(frame))) return 'page';
    const greet = this.awaited.get(address.pathname);
    if (!greet) return 'nothing';
    this.awaited.delete(address.pathname);
    greet(frame);
    return 'blank';
  }

  private forget(id: string) {
    const window = this.windowsById.get(id);
    this.windowsById.delete(id);
    window?.depart();
  }

  private leave(exitCode: number | null) {
    this.ended.emit({ exitCode });
    for (const id of [...this.windowsById.keys()]) this.forget(id);
  }
}

/** What a browser logs of its troubles, as `[process:thread:time:LEVEL:file:line] words`. */
const TROUBLE = /^\[[^\]]*:(ERROR|FATAL):([^\]]*)\] (.*)$/;

/** A browser says this without a desktop's bus, and its helpers say it when it has gone. */
const BESIDE_THE_POINT = /^(dbus|content\/.*zygote)/;

function reasonOf({ exitCode, lastWords }: { exitCode: number | null; lastWords: string }): string {
  const lines = lastWords.trim().split('\n');
  const troubles = lines
    .map((line) => TROUBLE.exec(line) ?? [])
    .filter(([, level, file]) => level === 'FATAL' || (file && !BESIDE_THE_POINT.test(file)));
  const [, , , words] = troubles.find(([, level]) => level === 'FATAL') ?? troubles[0] ?? [];
  const otherwise = lines.filter((line) => !TROUBLE.test(line)).at(-1);
  return words || otherwise || (exitCode === null ? 'it was killed' : `exit status ${exitCode}`);
}
