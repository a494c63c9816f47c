import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'puppeteer-core';
import { Signal } from '#shared/signal';
import type { PageLook } from './backdrop';
import type { Size } from './browser-start';
import type { Session } from './devtools-connection';
import { createLayerFrame, Layer, type Point } from './layer';
import { connectPages, FramePage, type HostServices } from './page-connection';
import { ORIGIN } from './page-server';

export interface WindowOptions {
  /** The page's address behind the "#". */
  route?: string;
  title?: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
}

/** The end of a page's process in a crash. */
interface PageFault {
  reason: string;
  exitCode: number;
}

type State = NonNullable<Protocol.Browser.Bounds['windowState']>;

/** The height of a window's title bar, and a little more. */
const FRAME_HEIGHT = 40;

/**
 * The pause after which a window that was made too small grows back. Until then the writer may still be resizing it.
 */
const RESIZE_PAUSE_MS = 250;

/** The longest delay with which a busy page reports the pointer. */
const LONGEST_POINTER_DELAY_MS = 5000;

/** The bit for the Shift key in the browser's commands. */
const SHIFT = 8;

export class DesktopWindow extends FramePage {
  private readonly layersByFrame = new Map<string, Layer>();
  private readonly closeAsked = new Signal();
  private readonly pointerMoved = new Signal<Point>();
  private readonly crashed = new Signal<PageFault>();
  private readonly maximizeChanged = new Signal<boolean>();
  private title: string | undefined;
  private loadedAddress: string;
  private hasCrashed = false;
  private state: State = 'normal';
  private pointerMovedAt = 0;
  /** The decision about the navigation that has begun, if any. */
  private leaving: 'allowed' | 'refused' | null = null;
  private resizeTimer: NodeJS.Timeout | undefined;

  /** The writer wants to close the window. It stays open until `close` is called. */
  readonly onCloseAsked = this.closeAsked.subscribe;
  /** The page's process has crashed. The window can only be closed or loaded again. */
  readonly onCrashed = this.crashed.subscribe;
  /** The position of the pointer, over the page or one of its layers. Outside the window its `y` is negative. */
  readonly onPointerMove = this.pointerMoved.subscribe;
  /** True when the window fills the screen, false when it no longer does. */
  readonly onMaximizeChange = this.maximizeChanged.subscribe;

  constructor(
    readonly id: string,
    address: string,
    session: Session,
    private readonly options: WindowOptions,
    host: HostServices,
  ) {
    super(session, host);
    this.loadedAddress = address;
    this.title = options.title;
    this.hostMessages.subscribe(({ name, payload }) => {
      if (name === 'pointer') this.followPointer(payload as Point);
      if (name === 'loaded') this.handleLoaded();
      // The browser may end before it answers, which is no error here.
      if (name === 'resized') this.followSize().catch(() => {});
    });
  }

  /** Sets up everything that must be ready before the first document loads. */
  async prepare(bridgeSource: string, color: Protocol.DOM.RGBA) {
    this.decideOnLeaving();
    this.session.on('Page.frameDetached', ({ frameId }) => this.forgetLayer(frameId));
    // A page may crash before it has loaded. The browser then never answers these commands, so the crash ends the wait.
    const crash = new Promise((_, reject) =>
      this.session.on('Inspector.targetCrashed', () =>
        reject(new Error('The page in the window has died at once.')),
      ),
    );
    // Nobody waits for this promise once the page is prepared. `onCrashed` reports a later crash.
    crash.catch(() => {});
    const prepared = Promise.all([
      this.session.send('Inspector.enable'),
      connectPages(this.session, bridgeSource, (frameId) => this.pageOf(frameId)),
      // Without this the browser flashes white between two documents.
      this.session.send('Emulation.setDefaultBackgroundColorOverride', { color }),
    ]);
    await Promise.race([prepared, crash]);
  }

  /** Whether the page can still answer. */
  get isResponsive() {
    return this.isOpen && !this.hasCrashed;
  }

  /** The page or layer in this frame, if the program opened it. */
  pageOf(frameId: string): FramePage | undefined {
    return frameId === this.id ? this : this.layersByFrame.get(frameId);
  }

  get layers(): Layer[] {
    return [...this.layersByFrame.values()];
  }

  /** Opens a transparent page over this one. It closes when this page closes or loads again. */
  async openLayer(route: string): Promise<Layer> {
    const layerFrame = await createLayerFrame(this.session);
    const layer = new Layer(this.session, this.host, layerFrame);
    this.layersByFrame.set(layerFrame.frameId, layer);
    layer.onPointerMove((point) => this.followPointer(point));
    await layer.load(`/?layer=${layerFrame.frameId}#${route}`);
    return layer;
  }

  /** Runs one of the browser's editing commands on the focused text. */
  async edit(command: string) {
    await this.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  /** Presses a key, given by its name and its virtual key code. */
  async press(key: string, windowsVirtualKeyCode: number, shiftKey: boolean) {
    await this.session.send('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      key,
      windowsVirtualKeyCode,
      modifiers: shiftKey ? SHIFT : 0,
    });
  }

  /** Turns the reports of the pointer's position on or off. */
  watchPointer(isWatched: boolean) {
    this.send('host:watch-pointer', isWatched);
  }

  private forgetLayer(frameId: string) {
    this.layersByFrame.get(frameId)?.disconnect();
    this.layersByFrame.delete(frameId);
  }

  private forgetLayers() {
    for (const frameId of [...this.layersByFrame.keys()]) this.forgetLayer(frameId);
  }

  override disconnect() {
    this.forgetLayers();
    super.disconnect();
  }

  /**
   * Gives the new window its size. The browser would give it that of the last one. A window that is larger than the
   * screen is maximized; without a screen it is never too large.
   */
  async applyInitialSize(screen: Size | null) {
    const width = Math.min(this.options.width, screen?.width ?? Number.POSITIVE_INFINITY);
    const height = Math.min(this.options.height, screen?.height ?? Number.POSITIVE_INFINITY);
    const { bounds } = await this.readPlace();
    if (bounds.width !== width || bounds.height !== height) await this.changeBounds({ width, height });
    if (width < this.options.width || height < this.options.height) await this.changeState('maximized');
  }

  /** The screen's free space, without the window's title bar. */
  async screenSize(): Promise<Size> {
    const { result } = await this.session.send('Runtime.evaluate', {
      expression: '({ width: screen.availWidth, height: screen.availHeight })',
      returnByValue: true,
    });
    return { width: result.value.width, height: result.value.height - FRAME_HEIGHT };
  }

  get isMaximized() {
    return this.state === 'maximized' || this.state === 'fullscreen';
  }

  get address() {
    return this.loadedAddress;
  }

  get route() {
    return new URL(this.loadedAddress).hash.slice(1);
  }

  async load(address: string) {
    this.leaving = 'allowed';
    await this.session.send('Page.navigate', { url: address });
  }

  async reload() {
    this.leaving = 'allowed';
    await this.session.send('Page.reload');
  }

  async go(route: string) {
    await this.load(`${this.loadedAddress.split('#')[0]}#${route}`);
  }

  setTitle(title: string) {
    this.title = title;
    this.evaluate(`document.title = ${JSON.stringify(title)}`);
  }

  /**
   * Waits until the page has not answered for `silenceMs`. The answer is false when the page closes, or when `isNeeded`
   * returns false, before that happens.
   */
  async hangs(silenceMs: number, isNeeded = () => true): Promise<boolean> {
    const mayHang = () => this.isResponsive && isNeeded();
    while (mayHang()) {
      // An error is an answer too: the page has closed, which ends the loop.
      const answer = this.session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
      const silence = wait(silenceMs, 'silence', { ref: false });
      if ((await Promise.race([answer, silence])) === 'silence') return mayHang();
      await wait(silenceMs / 5, null, { ref: false });
    }
    return false;
  }

  /** Crashes the page, which `onCrashed` reports. The crashed page cannot answer the command. */
  async kill() {
    await this.session.send('Page.crash').catch(() => {});
  }

  /** The page's background colour, and whether the system asks for dark pages. Undefined when it does not answer. */
  async readLook(): Promise<PageLook | undefined> {
    const expression = `({
      color: getComputedStyle(document.body).backgroundColor,
      isSystemDark: matchMedia('(prefers-color-scheme: dark)').matches,
    })`;
    const request = { expression, returnByValue: true };
    const answer = await this.session.send('Runtime.evaluate', request).catch(() => null);
    return answer?.result.value;
  }

  async focus() {
    const { bounds } = await this.readPlace();
    if (bounds.windowState === 'minimized') await this.changeState('normal');
    await this.session.send('Page.bringToFront');
  }

  async minimize() {
    await this.changeState('minimized');
  }

  async toggleMaximize() {
    await this.changeState(this.isMaximized ? 'normal' : 'maximized');
    await this.readState();
  }

  handleCrash(fault: PageFault) {
    this.hasCrashed = true;
    this.leave();
    this.crashed.emit(fault);
  }

  /** Closes the window without asking the writer. */
  async close() {
    // The mark tells later whether the page's local storage has reached the disk.
    await this.host.localStorage.leaveMark(async (script) => (await this.evaluate(script))?.value);
    if (!this.isOpen) return;
    // The writer may have closed the window in the same moment.
    await this.host.browser.send('Target.closeTarget', { targetId: this.id }).catch(() => {});
  }

  /** Opens a further window. It runs in an isolated world, where the page's own scripts cannot interfere. */
  async openAnother(address: string, width: number, height: number) {
    const world = await this.session.send('Page.createIsolatedWorld', { frameId: this.id });
    const features = `popup,noopener,width=${width},height=${height}`;
    await this.session.send('Runtime.evaluate', {
      contextId: world.executionContextId,
      expression: `window.open(${JSON.stringify(address)}, '_blank', '${features}')`,
      userGesture: true,
    });
  }

  /**
   * Decides about every `beforeunload` question of the browser. A page that loads itself again may go. A reload by
   * keyboard and a link to another site are refused, since unsaved text would be lost. Without any navigation, the
   * writer wants to close the window.
   */
  private decideOnLeaving() {
    const isOwnFrame = (event: { frameId: string }) => event.frameId === this.id;
    this.session.on('Page.frameRequestedNavigation', (event) => {
      if (isOwnFrame(event)) this.leaving = new URL(event.url).origin === ORIGIN ? 'allowed' : 'refused';
    });
    this.session.on('Page.frameStartedNavigating', (event) => {
      // A change of the address behind the "#" does not leave the page.
      const staysInDocument = ['sameDocument', 'historySameDocument'].includes(event.navigationType);
      if (isOwnFrame(event) && !staysInDocument) this.leaving ??= 'refused';
    });
    this.session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== this.id) return;
      // The layers have gone with the old document. The browser reports nothing about them.
      this.forgetLayers();
      this.hasCrashed = false;
      this.leaving = null;
      this.loadedAddress = frame.url + (frame.urlFragment ?? '');
    });
    this.session.on('Page.navigatedWithinDocument', (event) => {
      if (isOwnFrame(event)) this.loadedAddress = event.url;
    });
    this.session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const leaving = this.leaving;
      this.leaving = null;
      const answer = this.session.send('Page.handleJavaScriptDialog', { accept: leaving === 'allowed' });
      // The browser may end before it has taken the answer.
      answer.catch(() => {});
      if (!leaving) this.closeAsked.emit();
    });
  }

  private handleLoaded() {
    // The browser asks before leaving only after a user's gesture on the page. This empty script counts as one.
    this.evaluate('0', { userGesture: true });
    if (this.title) this.setTitle(this.title);
  }

  /**
   * Layers and page report the pointer independently. A late report of the one that the pointer has left is dropped.
   */
  private followPointer(point: Point) {
    const lateBy = this.pointerMovedAt - point.at;
    // A large difference means that the system's clock was set back, not that the report is late.
    if (lateBy > 0 && lateBy < LONGEST_POINTER_DELAY_MS) return;
    this.pointerMovedAt = point.at;
    this.pointerMoved.emit(point);
  }

  private async followSize() {
    const { width = 0, height = 0 } = await this.readState();
    const { minWidth, minHeight } = this.options;
    clearTimeout(this.resizeTimer);
    if (this.state !== 'normal' || (width >= minWidth && height >= minHeight)) return;
    const size = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
    // The window may have closed during the pause.
    this.resizeTimer = setTimeout(() => this.changeBounds(size).catch(() => {}), RESIZE_PAUSE_MS);
  }

  private async readState() {
    const { bounds } = await this.readPlace();
    const before = this.state;
    if (bounds.windowState && bounds.windowState !== 'minimized') this.state = bounds.windowState;
    if (this.state !== before) this.maximizeChanged.emit(this.isMaximized);
    return bounds;
  }

  private readPlace() {
    return this.session.send('Browser.getWindowForTarget');
  }

  /** The browser cannot change directly between maximized, minimized and full screen. */
  private async changeState(windowState: State) {
    if (windowState !== 'normal') await this.changeBounds({ windowState: 'normal' });
    await this.changeBounds({ windowState });
  }

  private async changeBounds(bounds: Protocol.Browser.Bounds) {
    const { windowId } = await this.readPlace();
    await this.session.send('Browser.setWindowBounds', { windowId, bounds });
  }
}
