import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Browser, type CDPSession, launch, type Protocol } from 'puppeteer-core';
import { findBrowser, howToInstallBrowser } from './browser';
import { type Answers, bridgeSource, type Page } from './line';
import { readPageFile } from './page-files';
import { Signal } from './signal';
import { DesktopWindow, type WindowOptions } from './window';

/** The one origin of all pages. Nothing answers there but the program itself. */
const ORIGIN = 'https://tamberlyn.localhost';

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
  firstWindow: Pick<WindowOptions, 'width' | 'height'>;
  visible: boolean;
  scale?: number;
  log: { info(message: string): void; warn(message: string, error?: unknown): void };
}

interface Connected {
  browser: Browser;
  session: CDPSession;
  /** The window that the browser opened while it started, until somebody takes it. */
  spare: string | undefined;
}

/** An application's window, not a browser's: nothing is fetched, asked or offered beside the page. */
const BROWSER_MANNERS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--no-pings',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-features=Translate,MediaRouter,OptimizationHints',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
  // Saving goes on while a window lies behind another one.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  // Whatever the browser tries to reach by itself ends at a door that nobody can open.
  '--proxy-server=127.0.0.1:0',
  '--proxy-bypass-list=<-loopback>',
];

/** No spelling marks, no saved passwords, no filled-in forms. */
const BROWSER_PREFERENCES = {
  browser: { enable_spellchecking: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

type Opening = { options: WindowOptions; done: (window: DesktopWindow) => void };

/** The windows of the program, drawn by a Chromium-family browser that talks to it through a pipe. */
export class Desktop {
  readonly #options: DesktopOptions;
  readonly #visible: boolean;
  readonly #bridgeSource: string;
  readonly #connected: Promise<Connected>;
  readonly #windows = new Map<string, DesktopWindow>();
  /** Windows that were asked for and have not shown up yet, by the token in their address. */
  readonly #openings = new Map<string, Opening>();
  readonly #ended = new Signal<{ exitCode: number | null }>();

  /** The browser is gone, and with it go the windows that were still open. */
  readonly onEnded = this.#ended.subscribe;

  constructor(options: DesktopOptions) {
    this.#options = options;
    this.#visible = options.visible && hasDisplay();
    if (options.visible && !this.#visible)
      options.log.warn('There is no display: the windows stay invisible.');
    this.#bridgeSource = bridgeSource(options.bridgeScript, options.bridgeEnvironment);
    this.#connected = this.#start();
    this.#connected.catch(() => {});
  }

  get windows(): DesktopWindow[] {
    return [...this.#windows.values()];
  }

  /** The pages of all windows. */
  get pages(): Page[] {
    return this.windows;
  }

  /** The browser as its own library shows it, for tests and measurements. */
  get browser(): Promise<Browser> {
    return this.#connected.then(({ browser }) => browser);
  }

  async openWindow(options: WindowOptions): Promise<DesktopWindow> {
    const connected = await this.#connected;
    const token = randomUUID();
    const address = `${ORIGIN}/?window=${token}#${options.route ?? '/'}`;
    const { spare } = connected;
    if (spare) {
      connected.spare = undefined;
      const window = await this.#takeIn(spare, address, options);
      await window.load(address);
      return window;
    }
    const opened = new Promise<DesktopWindow>((done) => this.#openings.set(token, { options, done }));
    await this.#askForWindow(address, options);
    return opened;
  }

  async close() {
    const { browser } = await this.#connected;
    await Promise.all(this.windows.map((window) => window.close()));
    await browser.close();
  }

  async #start(): Promise<Connected> {
    const { profileFolder, firstWindow, scale } = this.#options;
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
      args: [
        ...BROWSER_MANNERS,
        '--remote-debugging-pipe',
        `--user-data-dir=${profileFolder}`,
        `--window-size=${firstWindow.width},${firstWindow.height}`,
        `--app=data:text/html,<title>Tamberlyn</title><body style="background:%23111118">`,
        ...(this.#visible ? [] : ['--headless=new']),
        ...(scale ? [`--force-device-scale-factor=${scale}`] : []),
        // The superuser's browser cannot build its sandbox, and would say so in a bar over the page.
        ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      ],
    });
    browser.once('disconnected', () => this.#end(browser.process()?.exitCode ?? null));
    const session = await browser.target().createCDPSession();
    session.on('Fetch.requestPaused', (request) => this.#serve(session, request));
    session.on('Target.targetDestroyed', ({ targetId }) => this.#forget(targetId));
    session.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.#windows.get(targetId)?.crash({ reason: status, exitCode: errorCode }),
    );
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    const { targetInfos } = await session.send('Target.getTargets');
    const spare = targetInfos.find(({ type }) => type === 'page')?.targetId;
    session.on('Target.targetCreated', ({ targetInfo }) => this.#mindNewTarget(session, targetInfo, spare));
    await session.send('Target.setDiscoverTargets', { discover: true });
    return { browser, session, spare };
  }

  /** A window opened from another one comes up at once; without one, a second start of the browser brings it. */
  async #askForWindow(address: string, { width, height }: WindowOptions) {
    const opener = this.windows.find((window) => window.isOpen);
    if (opener) return opener.openAnother(address, width, height);
    spawn(findBrowser()!, [
      `--user-data-dir=${this.#options.profileFolder}`,
      `--window-size=${width},${height}`,
      `--app=${address}`,
    ]);
  }

  async #takeIn(id: string, address: string, options: WindowOptions): Promise<DesktopWindow> {
    const { session } = await this.#connected;
    const { targetInfo } = await session.send('Target.getTargetInfo', { targetId: id });
    const own = await session.connection()!.createSession(targetInfo);
    const window = new DesktopWindow(id, address, own, options, this.#options.answers);
    this.#windows.set(id, window);
    await window.prepare(this.#bridgeSource);
    return window;
  }

  /** A window that the program did not ask for, by a key or by a page, goes again. */
  #mindNewTarget(session: CDPSession, { type, targetId, url }: Protocol.Target.TargetInfo, spare?: string) {
    const known = targetId === spare || this.#windows.has(targetId) || this.#openings.size > 0;
    if (type !== 'page' || known || url.startsWith('devtools:')) return;
    session.send('Target.closeTarget', { targetId }).catch(() => {});
  }

  async #serve(session: CDPSession, { requestId, request, resourceType, frameId }: Paused) {
    const address = new URL(request.url);
    const welcome =
      address.origin === ORIGIN && (resourceType !== 'Document' || (await this.#isOwn(frameId, address)));
    const file = welcome && (await readPageFile(this.#options.pageFolder, address));
    const answered = file
      ? session.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: 200,
          responseHeaders: headerList({ ...this.#options.headers, 'Content-Type': file.type }),
          body: file.content.toString('base64'),
        })
      : session.send('Fetch.failRequest', {
          requestId,
          errorReason: welcome ? 'AddressUnreachable' : 'AccessDenied',
        });
    await answered.catch(() => {});
  }

  /** Only windows that the program opened get a document, and only once the line into them is laid. */
  async #isOwn(frame: string, address: URL): Promise<boolean> {
    if (this.#windows.has(frame)) return true;
    const token = address.searchParams.get('window') ?? '';
    const opening = this.#openings.get(token);
    if (!opening) return false;
    const window = await this.#takeIn(frame, address.href, opening.options);
    this.#openings.delete(token);
    opening.done(window);
    return true;
  }

  #forget(id: string) {
    const window = this.#windows.get(id);
    this.#windows.delete(id);
    window?.depart();
  }

  #end(exitCode: number | null) {
    this.#ended.emit({ exitCode });
    for (const id of [...this.#windows.keys()]) this.#forget(id);
  }
}

type Paused = Protocol.Fetch.RequestPausedEvent;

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
