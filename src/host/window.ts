import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'puppeteer-core';
import { Signal } from '#shared/signal';
import type { Size } from './browser-start';
import type { Session } from './debugging';
import { Layer, type Point, placeLayer } from './layer';
import { FramePage, type LineEnd, layLine } from './line';
import { ORIGIN } from './page-server';

export interface WindowOptions {
  /** What the page shows: the part of its address behind the "#". */
  route?: string;
  title?: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
}

/** How a page's process ended. */
interface PageFault {
  reason: string;
  exitCode: number;
}

type State = NonNullable<Protocol.Browser.Bounds['windowState']>;

/** What a window manager draws above a window, and a little more. */
const FRAME_HEIGHT = 40;

/** How long the writer's hand must rest before a window that was made too small grows back. */
const RESIZE_REST = 250;

/** How late a busy page draws at most, in milliseconds. */
const LATEST_PICTURE = 5000;

export class DesktopWindow extends FramePage {
  readonly id: string;
  private readonly options: WindowOptions;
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
  /** What becomes of the navigation that is under way. */
  private leaving: 'allowed' | 'refused' | null = null;
  private rest: NodeJS.Timeout | undefined;

  /** The writer wants to close the window. It stays until `close` is called. */
  readonly onCloseAsked = this.closeAsked.subscribe;
  /** The page's process ended. Its window can only be closed, or load the page again. */
  readonly onCrashed = this.crashed.subscribe;
  /** Where the pointer is over the page, whichever layer it is on. Outside the window it is above its top edge. */
  readonly onPointerMove = this.pointerMoved.subscribe;
  /** True when the window fills the screen, false when it no longer does. */
  readonly onMaximizeChange = this.maximizeChanged.subscribe;

  constructor(id: string, address: string, session: Session, options: WindowOptions, end: LineEnd) {
    super(session, end);
    this.id = id;
    this.loadedAddress = address;
    this.options = options;
    this.title = options.title;
    this.notes.subscribe(({ name, payload }) => {
      if (name === 'pointer') this.followPointer(payload as Point);
      if (name === 'loaded') this.greet();
      // The browser may end before it answers.
      if (name === 'resized') this.followSize().catch(() => {});
    });
  }

  /** Everything that must stand before the first document loads. */
  async prepare(bridgeSource: string, color: Protocol.DOM.RGBA) {
    this.holdOnLeaving();
    this.session.on('Page.frameDetached', ({ frameId }) => this.forgetLayer(frameId));
    // Of a page that has died before it began the browser answers nothing.
    const death = new Promise((_, reject) =>
      this.session.on('Inspector.targetCrashed', () =>
        reject(new Error('The page in the window has died at once.')),
      ),
    );
    death.catch(() => {});
    const prepared = Promise.all([
      this.session.send('Inspector.enable'),
      layLine(this.session, bridgeSource, (frame) => this.pageOf(frame)),
      // By itself the browser shows a white sheet between two documents.
      this.session.send('Emulation.setDefaultBackgroundColorOverride', { color }),
    ]);
    await Promise.race([prepared, death]);
  }

  /** The page can be asked something. */
  get isResponsive() {
    return this.isOpen && !this.hasCrashed;
  }

  /** The page that the program opened in this frame. */
  pageOf(frame: string): FramePage | undefined {
    return frame === this.id ? this : this.layersByFrame.get(frame);
  }

  get layers(): Layer[] {
    return [...this.layersByFrame.values()];
  }

  /** Lays a transparent page over this one. It goes when this page goes or is loaded again. */
  async openLayer(route: string): Promise<Layer> {
    const place = await placeLayer(this.session);
    const layer = new Layer(this.session, this.end, place);
    this.layersByFrame.set(place.frame, layer);
    layer.onPointerMove((point) => this.followPointer(point));
    await layer.load(`/?layer=${place.frame}#${route}`);
    return layer;
  }

  /** Does one of the browser's editing commands with the text in focus. */
  async edit(command: string) {
    await this.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  /** Presses a key as the writer would, by the number that the browser has for it. */
  async press(key: string, windowsVirtualKeyCode: number, shiftKey: boolean) {
    await this.session.send('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      key,
      windowsVirtualKeyCode,
      modifiers: shiftKey ? 8 : 0,
    });
  }

  /** Pages tell where the pointer is only while somebody wants to know. */
  watchPointer(isWatched: boolean) {
    this.send('host:watch-pointer', isWatched);
  }

  private forgetLayer(frame: string) {
    this.layersByFrame.get(frame)?.depart();
    this.layersByFrame.delete(frame);
  }

  private forgetLayers() {
    for (const frame of [...this.layersByFrame.keys()]) this.forgetLayer(frame);
  }

  override depart() {
    this.forgetLayers();
    super.depart();
  }

  /** A browser gives a further window the size of the last one. One that the screen cannot hold fills the screen. */
  async takeSize(screen: Size | null) {
    const width = Math.min(this.options.width, screen?.width ?? Number.POSITIVE_INFINITY);
    const height = Math.min(this.options.height, screen?.height ?? Number.POSITIVE_INFINITY);
    const { bounds } = await this.place();
    if (bounds.width !== width || bounds.height !== height) await this.change({ width, height });
    if (width < this.options.width || height < this.options.height) await this.changeState('maximized');
  }

  /** The room on the screen for a window with the frame around it. */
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

  /** True as soon as the page has done nothing for so many milliseconds, false when nobody minds any more. */
  async hangs(patience: number, isMinded = () => true): Promise<boolean> {
    const mayHang = () => this.isResponsive && isMinded();
    for (; mayHang(); await wait(patience / 5, null, { ref: false })) {
      const sign = this.session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
      const silence = wait(patience, 'silence', { ref: false });
      if ((await Promise.race([sign, silence])) === 'silence') return mayHang();
    }
    return false;
  }

  /** Ends the page's process: `onCrashed` tells. */
  async kill() {
    await this.session.send('Page.crash').catch(() => {});
  }

  /** What the page stands on; nothing when it does not answer. */
  async readColor(): Promise<string> {
    const expression = 'getComputedStyle(document.body).backgroundColor';
    const answer = await this.session.send('Runtime.evaluate', { expression }).catch(() => null);
    return answer?.result.value ?? '';
  }

  async focus() {
    const { bounds } = await this.place();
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

  crash(fault: PageFault) {
    this.hasCrashed = true;
    this.leave();
    this.crashed.emit(fault);
  }

  /** Closes the window without asking anybody. */
  async close() {
    await this.end.memory.leaveMark(async (script) => (await this.evaluate(script))?.value);
    if (this.isOpen) await this.end.browser.send('Target.closeTarget', { targetId: this.id }).catch(() => {});
  }

  /** Asks the browser for a further window, out of reach of the page's own scripts. */
  async openAnother(address: string, width: number, height: number) {
    const world = await this.session.send('Page.createIsolatedWorld', { frameId: this.id });
    const features = `popup,noopener,width=${width},height=${height}`;
    await this.session.send('Runtime.evaluate', {
      contextId: world.executionContextId,
      expression: `window.open(${JSON.stringify(address)}, '_blank', '${features}');0`,
      userGesture: true,
    });
  }

  /**
   * The page holds on to every departure, and the browser then asks. A page that loads itself again may go; a reload
   * by key and a link out of the program are refused, since a writer would lose what is not saved yet; what is left is
   * the wish to close.
   */
  private holdOnLeaving() {
    const ownFrame = (event: { frameId: string }) => event.frameId === this.id;
    this.session.on('Page.frameRequestedNavigation', (event) => {
      if (ownFrame(event)) this.leaving = new URL(event.url).origin === ORIGIN ? 'allowed' : 'refused';
    });
    this.session.on('Page.frameStartedNavigating', (event) => {
      if (ownFrame(event) && !event.navigationType.endsWith('ameDocument')) this.leaving ??= 'refused';
    });
    this.session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== this.id) return;
      // They have gone with the document in which they lay, and the browser does not say so.
      this.forgetLayers();
      this.hasCrashed = false;
      this.leaving = null;
      this.loadedAddress = frame.url + (frame.urlFragment ?? '');
    });
    this.session.on('Page.navigatedWithinDocument', (event) => {
      if (ownFrame(event)) this.loadedAddress = event.url;
    });
    this.session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const leaving = this.leaving;
      this.leaving = null;
      this.session.send('Page.handleJavaScriptDialog', { accept: leaving === 'allowed' }).catch(() => {});
      if (!leaving) this.closeAsked.emit();
    });
  }

  private greet() {
    // A browser asks before leaving only where the user has done something. The program counts as that user.
    this.evaluate('0', true);
    if (this.title) this.setTitle(this.title);
  }

  /** Each page tells with its next picture: the one that the pointer has left may be late. */
  private followPointer(point: Point) {
    const lateBy = this.pointerMovedAt - point.at;
    // A clock that was set back is no lateness.
    if (lateBy > 0 && lateBy < LATEST_PICTURE) return;
    this.pointerMovedAt = point.at;
    this.pointerMoved.emit(point);
  }

  private async followSize() {
    const { width = 0, height = 0 } = await this.readState();
    const { minWidth, minHeight } = this.options;
    clearTimeout(this.rest);
    if (this.state !== 'normal' || (width >= minWidth && height >= minHeight)) return;
    this.rest = setTimeout(
      () =>
        this.change({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) }).catch(
          () => {},
        ),
      RESIZE_REST,
    );
  }

  private async readState() {
    const { bounds } = await this.place();
    const before = this.state;
    if (bounds.windowState && bounds.windowState !== 'minimized') this.state = bounds.windowState;
    if (this.state !== before) this.maximizeChanged.emit(this.isMaximized);
    return bounds;
  }

  private place() {
    return this.session.send('Browser.getWindowForTarget');
  }

  /** The browser refuses to go from one special state to another at once. */
  private async changeState(windowState: State) {
    if (windowState !== 'normal') await this.change({ windowState: 'normal' });
    await this.change({ windowState });
  }

  private async change(bounds: Protocol.Browser.Bounds) {
    const { windowId } = await this.place();
    await this.session.send('Browser.setWindowBounds', { windowId, bounds });
  }
}
