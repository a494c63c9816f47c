import { setTimeout as wait } from 'node:timers/promises';
import { type Desktop, type DesktopWindow, openInBrowser, type Page, type WindowOptions } from '#host';
import * as channels from '#shared/channels/index';
import { BROWSER_KEYS, EDIT_COMMANDS } from '#shared/records/windows';
import { logger } from '../storage/logging';
import { WindowCloseCoordinator } from './close-coordinator';
import { MAIN_WINDOW } from './main-window';
import type { Router } from './router';
import { type Broadcast, broadcastToAllWindows, sendToWindow } from './sending';

interface WindowsOptions {
  desktop: Desktop;
  /** False while the program still starts: its page then has nothing to save. */
  isStarted: () => boolean;
  quitApp: () => void;
  /** The page could not save, and nothing closes. */
  onStay: () => void;
  onAllClosed: () => void;
}

/** A page that does nothing for so long hangs and is not merely busy, in milliseconds. Who wants to leave it waits less. */
const PATIENCE = 60_000;
const LAST_PATIENCE = 15_000;

/** How often a page whose process has died is opened again within a short while, in milliseconds. */
const MOST_REOPENINGS = 3;
const SHORT_WHILE = 300_000;
/** Where the pages say that one of them has stopped. */
const STOPPED = '/stopped';

const log = logger.child('MAIN');

/** The program's windows: the main one, and others beside it. */
export class ProgramWindows {
  private readonly options: WindowsOptions;
  private mainOpening: Promise<DesktopWindow> | undefined;
  private reopened: number[] = [];
  readonly closing: WindowCloseCoordinator;
  readonly broadcast: Broadcast;
  main: DesktopWindow | undefined;

  constructor(options: WindowsOptions) {
    this.options = options;
    this.broadcast = broadcastToAllWindows(() => options.desktop.pages);
    this.closing = new WindowCloseCoordinator({
      hasTargetWindow: () => options.isStarted() && Boolean(this.main?.isResponsive),
      requestRendererClose: () => this.askToSave(),
      closeWindow: () => this.main?.close(),
      quitApp: options.quitApp,
    });
  }

  /** The main window, made when there is none. */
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
    // What was typed last is known without it: the writer need not close it once more.
    window.onCrashed(() => this.closing.confirmClose());
    window.onGone(() => {
      this.main = undefined;
      this.closing.handleWindowClosed();
    });
    return window;
  }

  /** Somebody starts the program once more. False while it may be about to end: they then take its place. */
  answerKnock(): boolean {
    if (this.closing.getState().closeRequestInFlight) return false;
    this.comeForward().catch((error) => log.warn('The window could not come forward.', error));
    return true;
  }

  async comeForward() {
    const window = await this.createMainWindow();
    await window.focus();
  }

  /** What the window's close button does. */
  askToClose(window: DesktopWindow) {
    const waits = window === this.main && this.closing.handleWindowCloseRequest();
    if (!waits) window.close();
  }

  /** A page that hangs has told what was typed last, as one that died: nobody waits for its answer. */
  private async askToSave() {
    const { main } = this;
    sendToWindow(main, channels.windowControls.onCloseRequest, undefined);
    const isAsked = () => this.closing.getState().closeRequestInFlight;
    if (!(await main?.hangs(LAST_PATIENCE, isAsked))) return;
    log.error('The page hangs, and is closed without its answer.');
    this.closing.confirmClose();
  }

  /** The window whose page speaks; a layer over the main window speaks for it. */
  windowOf(page: Page): DesktopWindow | undefined {
    return this.options.desktop.windows.find((window) => window === page) ?? this.main;
  }

  /** The page has saved. While the program still starts there is nothing to save, and its page asks to quit. */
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
    this.endHanging(window);
    return window;
  }

  /** A page that hangs can neither be used nor closed. It is opened again as one that has died. */
  private async endHanging(window: DesktopWindow) {
    for (; window.isOpen; await wait(PATIENCE, null, { ref: false }))
      if (await window.hangs(PATIENCE)) await window.kill();
  }

  /** What was saved is there again. A page that dies over and over makes way for one that says so. */
  private reopen(window: DesktopWindow) {
    const now = Date.now();
    this.reopened = this.reopened.filter((at) => at > now - SHORT_WHILE);
    const isHopeless = this.reopened.length >= MOST_REOPENINGS;
    if (isHopeless && window.route.startsWith(STOPPED)) return;
    this.reopened.push(now);
    const opening = isHopeless
      ? window.go(`${STOPPED}?page=${encodeURIComponent(window.route)}`)
      : window.reload();
    opening.catch(() => {});
  }
}

/** The requests of a page's own window buttons, and its answers when it is asked to save. */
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
