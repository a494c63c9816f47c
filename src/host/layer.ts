import { Signal } from '#shared/signal';
import type { Session } from './debugging';
import { FramePage, type LineEnd } from './line';

export interface Point {
  x: number;
  y: number;
  /** When it was there. */
  at: number;
}

/** The element of the page below that holds a layer. */
interface Place {
  frame: string;
  element: string;
}

/** Lies over everything, shows what is below, and lets the mouse through. */
const LAY = `(() => {
  const frame = document.createElement('iframe');
  frame.style.cssText = 'position:fixed;inset:0;width:100%;height:100%;border:0;z-index:2147483647;' +
    'background:transparent;color-scheme:normal;visibility:hidden;pointer-events:none';
  return document.body.appendChild(frame);
})()`;

export async function placeLayer(session: Session): Promise<Place> {
  const { result } = await session.send('Runtime.evaluate', { expression: LAY });
  const element = result.objectId!;
  const { node } = await session.send('DOM.describeNode', { objectId: element });
  return { frame: node.frameId!, element };
}

/** A transparent page that lies exactly over the page of a window. */
export class Layer extends FramePage {
  private readonly place: Place;
  private readonly loaded = new Signal();
  private readonly pointerMoved = new Signal<Point>();
  readonly onPointerMove = this.pointerMoved.subscribe;
  readonly onLoaded = this.loaded.subscribe;

  constructor(session: Session, end: LineEnd, place: Place) {
    super(session, end);
    this.place = place;
    this.notes.subscribe(({ name, payload }) => {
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

  /** Whether a click lands here or on the page below. */
  takeMouse(takes: boolean) {
    this.style('pointerEvents', takes ? 'auto' : 'none');
  }

  private style(name: string, value: string) {
    this.onElement('function (name, value) { this.style[name] = value }', name, value).catch(() => {});
  }

  private async onElement(functionDeclaration: string, ...values: string[]) {
    await this.session.send('Runtime.callFunctionOn', {
      objectId: this.place.element,
      functionDeclaration,
      arguments: values.map((value) => ({ value })),
    });
  }
}
