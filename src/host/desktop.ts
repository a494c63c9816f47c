import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Browser, type CDPSession, launch, type Protocol } from 'puppeteer-core';
import { findBrowser, howToInstallBrowser } from './browser';
import { BROWSER_MANNERS, BROWSER_PREFERENCES } from './browser-manners';
import { type Answers, bridgeSource, type LineEnd, type Page } from './line';
import { type PageFile, readPageFile } from './page-files';
import { Parcels } from './parcels';
import { askWhereToSave, documentsFolder, type SaveQuestion } from './save-dialog';
import { Signal } from './signal';
import { DesktopWindow, type WindowOptions } from './window';

/** The one origin of all pages. Nothing answers there but the program itself. */
const ORIGIN = 'https://tamberlyn.localhost';

/** What a window shows until its page comes. */
const BLANK = '<title>Tamberlyn</title><body style="background:%23111118">';

export interface DesktopOptions {
  /** Where the browser keeps what pages remember. */
  profileFolder: string;
  /** Where the built pages lie. */
  pageFolder: string;
  /** The script that every page runs first, and what it may know of the program's environment. */
  bridgeScript: string;
  bridgeEnvironment: Record<string, string | undefined>;
  /** Sent with every answer to a page. */
  headers: Record<string, string>;
  answers: Answers;
  /** The size of the first window. */
  firstWindow: Size;
  visible: boolean;
  scale?: number;
  log: { warn(message: string): void };
}

type Size = Pick<WindowOptions, 'width' | 'height'>;

interface Connected {
  browser: Browser;
  session: CDPSession;
}

/** The windows of the program, drawn by a Chromium-family browser that talks to it through a pipe. */
export class Desktop {
  readonly #options: DesktopOptions;
  readonly #visible: boolean;
  readonly #bridgeSource: string;
  readonly #end: LineEnd;
  readonly #connected: Promise<Connected>;
  readonly #windows = new Map<string, DesktopWindow>();
  /** The window that came with the browser, until somebody takes it. */
  #spare: string | undefined;
  /** Windows that were asked for and have not come yet, by the path that they will ask for. */
  readonly #awaited = new Map<string, (id: string) => void>();
  readonly #ended = new Signal<{ exitCode: number | null }>();

  /** The browser is gone, and with it go the windows that were still open. */
  readonly onEnded = this.#ended.subscribe;

  constructor(options: DesktopOptions) {
    this.#options = options;
    this.#visible = options.visible && hasDisplay();
    if (options.visible && !this.#visible)
      options.log.warn('There is no display: the windows stay invisible.');
    this.#bridgeSource = bridgeSource(options.bridgeScript, options.bridgeEnvironment);
    this.#end = {
      answers: options.answers,
      parcels: new Parcels(join(options.profileFolder, 'Parcels')),
    };
    this.#connected = this.#start();
    this.#connected.catch(() => {});
  }

  get windows(): DesktopWindow[] {
    return [...this.#windows.values()];
  }

  /** The pages of all windows, and of the layers over them. */
  get pages(): Page[] {
    return this.windows.flatMap((window) => [window, ...window.layers]);
  }

  /** The browser as its own library shows it, for tests and measurements. */
  get browser(): Promise<Browser> {
    return this.#connected.then(({ browser }) => browser);
  }

  async openWindow(options: WindowOptions): Promise<DesktopWindow> {
    const { session } = await this.#connected;
    const id = this.#takeSpare() ?? (await this.#newWindow(options));
    const { targetInfo } = await session.send('Target.getTargetInfo', { targetId: id });
    const own = await session.connection()!.createSession(targetInfo);
    const address = `${ORIGIN}/?window=${randomUUID()}#${options.route ?? '/'}`;
    const window = new DesktopWindow(id, address, own, options, this.#end);
    this.#windows.set(id, window);
    await Promise.all([window.prepare(this.#bridgeSource), window.takeSize()]);
    await window.load(address);
    return window;
  }

  /** Where the writer wants a file to go; null when the question was closed without an answer. */
  async askWhereToSave(question: SaveQuestion): Promise<string | null> {
    if (!this.#visible) return null;
    const answer = await askWhereToSave(question);
    if (answer !== 'no dialog') return answer.path;
    return (await this.windows[0]?.ask(question.title, join(documentsFolder(), question.fileName))) ?? null;
  }

  async close() {
    const { browser } = await this.#connected;
    await Promise.all(this.windows.map((window) => window.close()));
    await browser.close();
  }

  async #start(): Promise<Connected> {
    const { profileFolder } = this.#options;
    const executablePath = findBrowser();
    if (!executablePath) throw new Error(howToInstallBrowser());
    writePreferences(profileFolder);
    const browser = await launch({
      executablePath,
      pipe: true,
      headless: !this.#visible,
      ignoreDefaultArgs: true,
      defaultViewport: null,
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
      args: this.#browserArguments(),
    }).catch((cause) => {
      throw new Error(`The browser that draws the windows did not start: ${executablePath}`, { cause });
    });
    browser.once('disconnected', () => this.#leave(browser.process()?.exitCode ?? null));
    const session = await browser.target().createCDPSession();
    const { targetInfos } = await session.send('Target.getTargets');
    this.#spare = targetInfos.find(({ type }) => type === 'page')?.targetId;
    session.on('Fetch.requestPaused', (request) => this.#serve(session, request));
    session.on('Target.targetCreated', ({ targetInfo }) => this.#mindNewTarget(session, targetInfo));
    session.on('Target.targetDestroyed', ({ targetId }) => this.#forget(targetId));
    session.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.#windows.get(targetId)?.crash({ reason: status, exitCode: errorCode }),
    );
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    await session.send('Target.setDiscoverTargets', { discover: true });
    return { browser, session };
  }

  #browserArguments(): string[] {
    const { profileFolder, firstWindow, scale } = this.#options;
    return [
      ...BROWSER_MANNERS,
      '--remote-debugging-pipe',
      ...windowArguments(profileFolder, firstWindow, `data:text/html,${BLANK}`),
      ...(this.#visible ? [] : ['--headless=new']),
      ...(scale ? [`--force-device-scale-factor=${scale}`] : []),
      // The superuser's browser cannot build its sandbox, and would say so in a bar over the page.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ];
  }

  #takeSpare(): string | undefined {
    const spare = this.#spare;
    this.#spare = undefined;
    return spare;
  }

  /** A window opened from another one comes up at once; without one, a second start of the browser brings it. */
  async #newWindow(size: Size): Promise<string> {
    const path = `/opening/${randomUUID()}`;
    const come = new Promise<string>((resolve) => this.#awaited.set(path, resolve));
    const opener = this.windows.find((window) => window.isResponsive);
    if (opener) await opener.openAnother(ORIGIN + path, size.width, size.height);
    else spawn(findBrowser()!, windowArguments(this.#options.profileFolder, size, ORIGIN + path));
    return come;
  }

  /** A window that the program did not ask for, by a key or by a page, goes again. */
  #mindNewTarget(session: CDPSession, { type, targetId, url }: Protocol.Target.TargetInfo) {
    const isOwn = targetId === this.#spare || this.#windows.has(targetId) || this.#awaited.size > 0;
    if (type !== 'page' || isOwn || url.startsWith('devtools:')) return;
    session.send('Target.closeTarget', { targetId }).catch(() => {});
  }

  async #serve(session: CDPSession, { requestId, request, resourceType, frameId }: Paused) {
    const address = new URL(request.url);
    const isOwn = address.origin === ORIGIN && (resourceType !== 'Document' || this.#isOpen(frameId));
    const file =
      this.#greetAwaited(address, frameId) ??
      (isOwn && (await readPageFile(this.#options.pageFolder, address)));
    const answered = file
      ? session.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: 200,
          responseHeaders: headerList({ ...this.#options.headers, 'Content-Type': file.type }),
          body: file.content.toString('base64'),
        })
      : session.send('Fetch.failRequest', {
          requestId,
          errorReason: isOwn ? 'AddressUnreachable' : 'AccessDenied',
        });
    await answered.catch(() => {});
  }

  /** Documents go only into frames that the program opened. */
  #isOpen(frame: string): boolean {
    return this.windows.some((window) => window.pageOf(frame));
  }

  #greetAwaited(address: URL, frame: string): PageFile | undefined {
    const come = address.origin === ORIGIN && this.#awaited.get(address.pathname);
    if (!come) return undefined;
    this.#awaited.delete(address.pathname);
    come(frame);
    return { type: 'text/html', content: Buffer.from(decodeURIComponent(BLANK)) };
  }

  #forget(id: string) {
    const window = this.#windows.get(id);
    this.#windows.delete(id);
    window?.depart();
  }

  #leave(exitCode: number | null) {
    this.#ended.emit({ exitCode });
    for (const id of [...this.#windows.keys()]) this.#forget(id);
  }
}

type Paused = Protocol.Fetch.RequestPausedEvent;

function windowArguments(profileFolder: string, { width, height }: Size, address: string): string[] {
  return [`--user-data-dir=${profileFolder}`, `--window-size=${width},${height}`, `--app=${address}`];
}

function headerList(headers: Record<string, string>): Protocol.Fetch.HeaderEntry[] {
  return Object.entries(headers).map(([name, value]) => ({ name, value }));
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

function writePreferences(profileFolder: string) {
  const file = join(profileFolder, 'Default', 'Preferences');
  if (existsSync(file)) return;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(BROWSER_PREFERENCES));
}
