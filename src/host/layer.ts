import { Signal } from '#shared/signal';
import type { Session } from './devtools-connection';
import { FramePage, type HostServices } from './page-connection';

export interface Point {
  x: number;
  y: number;
  /** The time of the measurement, as `Date.now()` gives it. */
  at: number;
}

/** The frame in the window's page that holds a layer. `objectId` stands for its element in calls to the browser. */
interface LayerFrame {
  frameId: string;
  objectId: string;
}

/** A transparent frame over the whole page. Clicks go to the page below. */
const CREATE_FRAME = `(() => {
  const frame = document.createElement('iframe');
  frame.style.cssText = 'position:fixed;inset:0;width:100%;height:100%;border:0;z-index:2147483647;' +
    'background:transparent;color-scheme:normal;visibility:hidden;pointer-events:none';
  return document.body.appendChild(frame);
})()`;

export async function createLayerFrame(session: Session): Promise<LayerFrame> {
  const { result } = await session.send('Runtime.evaluate', { expression: CREATE_FRAME });
  const objectId = result.objectId!;
  const { node } = await session.send('DOM.describeNode', { objectId });
  return { frameId: node.frameId!, objectId };
}

/** A transparent page that lies exactly over the page of a window. It shows what floats above that page. */
export class Layer extends FramePage {
  private readonly loaded = new Signal();
  private readonly pointerMoved = new Signal<Point>();
  readonly onPointerMove = this.pointerMoved.subscribe;
  readonly onLoaded = this.loaded.subscribe;

  constructor(
    session: Session,
    host: HostServices,
    private readonly frame: LayerFrame,
  ) {
    super(session, host);
    this.hostMessages.subscribe(({ name, payload }) => {
      if (name === 'loaded') this.loaded.emit();
      if (name === 'pointer') this.pointerMoved.emit(payload as Point);
    });
  }

  load(address: string) {
    return this.onElement('function (address) { this.src = address }', address);
  }

  show(isShown: boolean) {
    this.style('visibility', isShown ? 'visible' : 'hidden');
  }

  /** Whether clicks go to the layer or to the page below it. */
  takeMouse(takes: boolean) {
    this.style('pointerEvents', takes ? 'auto' : 'none');
  }

  private style(name: string, value: string) {
    // The window may have just closed.
    this.onElement('function (name, value) { this.style[name] = value }', name, value).catch(() => {});
  }

  private async onElement(functionDeclaration: string, ...values: string[]) {
    await this.session.send('Runtime.callFunctionOn', {
      objectId: this.frame.objectId,
      functionDeclaration,
      arguments: values.map((value) => ({ value })),
    });
  }
}
