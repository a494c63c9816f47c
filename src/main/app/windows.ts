import { setTimeout as wait } from 'node:timers/promises';
import { type Desktop, type DesktopWindow, openInBrowser, type Page, type WindowOptions } from '#host';
import * as channels from '#shared/channels/index';
import { BROWSER_KEYS, EDIT_COMMANDS } from '#shared/records/windows';
import { logger } from '../storage/logging';
import { type Broadcast, broadcastToAllWindows, sendToWindow } from './broadcast';
import { WindowCloseCoordinator } from './close-coordinator';
import { MAIN_WINDOW } from './main-window';
import type { Router } from './router';

interface WindowsOptions {
  desktop: Desktop;
  /** False during the start, when pages have nothing to save. */
  isStarted: () => boolean;
  quitApp: () => void;
  /** Called when the page could not save, so that nothing closes. */
  onStay: () => void;
  onAllClosed: () => void;
}

/** The time after which a page that does not respond counts as hanging. It is shorter when the writer closes the page. */
const HANG_TIMEOUT_MS = 60_000;
const HANG_TIMEOUT_ON_CLOSE_MS = 15_000;

/** The number of times that crashed pages are reopened within `REOPENING_PERIOD_MS`. */
const MAX_REOPENINGS = 3;
const REOPENING_PERIOD_MS = 300_000;
/** The route of the page that is shown when a page crashes again and again. */
const CRASHED_ROUTE = '/stopped';

const log = logger.child('MAIN');

/** The program's windows. It closes them when their pages have saved, and reopens pages that crash or hang. */
export class ProgramWindows {
  private mainOpening: Promise<DesktopWindow> | undefined;
  /** The times at which crashed pages were last reopened. */
  private reopenings: number[] = [];
  readonly closing: WindowCloseCoordinator;
  readonly broadcast: Broadcast;
  main: DesktopWindow | undefined;

  constructor(private readonly options: WindowsOptions) {
    this.broadcast = broadcastToAllWindows(() => options.desktop.pages);
    this.closing = new WindowCloseCoordinator({
      hasTargetWindow: () => options.isStarted() && Boolean(this.main?.isResponsive),
      requestRendererClose: () => this.askToSave(),
      closeWindow: () => this.main?.close(),
      quitApp: options.quitApp,
    });
  }

  /** Returns the main window, and opens it if necessary. */
  createMainWindow(route?: string): Promise<DesktopWindow> {
    this.mainOpening ??= this.openMain(route).finally(() => {
      this.mainOpening = undefined;
    });
    return this.mainOpening;
  }

  private async openMain(route?: string) {
    if (this.main) return this.main;
    const window = await this.open({ ...MAIN_WINDOW, route });
    this.main = window;
    window.onCloseAsked(() => this.askToClose(window));
    window.onEntered(() => this.closing.handlePageEntered());
    // If the page crashes while it is asked to save, the window closes at once. Its unsent changes are saved by the
    // program.
    window.onCrashed(() => this.closing.confirmClose());
    window.onGone(() => {
      this.main = undefined;
      this.closing.handleWindowClosed();
    });
    return window;
  }

  /**
   * Called when the program is started again. Returns false if it may be about to quit; then the new one starts
   * instead.
   */
  handleSecondStart(): boolean {
    if (this.closing.getState().closeRequestInFlight) return false;
    this.focusMainWindow().catch((error) => log.warn('The window could not come forward.', error));
    return true;
  }

  async focusMainWindow() {
    const window = await this.createMainWindow();
    await window.focus();
  }

  /** Handles the close button of a window. */
  askToClose(window: DesktopWindow) {
    const waits = window === this.main && this.closing.handleWindowCloseRequest();
    if (!waits) window.close();
  }

  /** Asks the page to save before it closes. If it hangs, it is closed: the program saves its unsent changes. */
  private async askToSave() {
    const { main } = this;
    sendToWindow(main, channels.windowControls.onCloseRequest, undefined);
    const isAsked = () => this.closing.getState().closeRequestInFlight;
    if (!(await main?.hangs(HANG_TIMEOUT_ON_CLOSE_MS, isAsked))) return;
    log.error('The page hangs, and is closed without its answer.');
    this.closing.confirmClose();
  }

  /** The window that contains the page. The page of the floaters belongs to the main window. */
  windowOf(page: Page): DesktopWindow | undefined {
    return this.options.desktop.windows.find((window) => window === page) ?? this.main;
  }

  /** Called when the page has saved, and by the button that quits when the start has failed. */
  confirmClose() {
    if (this.options.isStarted()) this.closing.confirmClose();
    else this.options.quitApp();
  }

  declineClose() {
    this.closing.declineClose();
    this.options.onStay();
  }

  async open(options: WindowOptions): Promise<DesktopWindow> {
    const window = await this.options.desktop.openWindow(options);
    window.onMaximizeChange((isMaximized) =>
      sendToWindow(window, channels.windowControls.onMaximizeChange, isMaximized),
    );
    window.onCrashed(({ reason, exitCode }) => {
      log.error('Renderer process terminated unexpectedly.', {
        reason,
        exitCode,
        renderProcessId: window.id,
        url: window.route,
      });
      this.reopen(window);
    });
    window.onGone(() => {
      if (this.options.desktop.windows.length === 0) this.options.onAllClosed();
    });
    this.killHangingPages(window);
    return window;
  }

  /** Kills pages that hang, because they can be neither used nor closed. They are reopened like crashed ones. */
  private async killHangingPages(window: DesktopWindow) {
    while (window.isOpen) {
      if (await window.hangs(HANG_TIMEOUT_MS)) await window.kill();
      await wait(HANG_TIMEOUT_MS, null, { ref: false });
    }
  }

  /** Reopens a crashed page. If that happens too often, it shows a page that says so, unless that has crashed too. */
  private reopen(window: DesktopWindow) {
    const now = Date.now();
    this.reopenings = this.reopenings.filter((time) => time > now - REOPENING_PERIOD_MS);
    const crashesRepeatedly = this.reopenings.length >= MAX_REOPENINGS;
    if (crashesRepeatedly && window.route.startsWith(CRASHED_ROUTE)) return;
    this.reopenings.push(now);
    const reopening = crashesRepeatedly
      ? window.go(`${CRASHED_ROUTE}?page=${encodeURIComponent(window.route)}`)
      : window.reload();
    // The window may close meanwhile.
    reopening.catch(() => {});
  }
}

/** Serves the window buttons, the keys that pages repeat, and the page's answers when it is asked to save. */
export function serveWindowControls(router: Router, windows: ProgramWindows) {
  const { minimize, toggleMaximize, close, confirmClose, declineClose, getState, edit, press } =
    channels.windowControls;
  const isMaximized = (page: Page) => windows.windowOf(page)?.isMaximized ?? false;

  router.answer(minimize, async (_, caller) => windows.windowOf(caller)?.minimize());
  router.answer(toggleMaximize, async (_, caller) => {
    await windows.windowOf(caller)?.toggleMaximize();
    return { isMaximized: isMaximized(caller) };
  });
  router.answer(getState, (_, caller) => ({ isMaximized: isMaximized(caller) }));
  router.answer(edit, async (command, caller) => {
    if (!EDIT_COMMANDS.includes(command)) throw new Error(`Unknown editing command: ${command}`);
    await windows.windowOf(caller)?.edit(command);
  });
  router.answer(press, async ({ key, shiftKey }, caller) => {
    if (!Object.hasOwn(BROWSER_KEYS, key)) throw new Error(`Unknown key: ${key}`);
    await windows.windowOf(caller)?.press(key, BROWSER_KEYS[key], shiftKey);
  });
  router.answer(channels.windowControls.openInBrowser, (address) => openInBrowser(address));
  router.answer(close, (_, caller) => {
    const window = windows.windowOf(caller);
    if (window) windows.askToClose(window);
  });
  router.answer(confirmClose, (_, caller) => {
    if (caller === windows.main) windows.confirmClose();
  });
  router.answer(declineClose, (_, caller) => {
    if (caller === windows.main) windows.declineClose();
  });
}
