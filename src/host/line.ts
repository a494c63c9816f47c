import { Signal } from '#shared/signal';
import type { Session } from './debugging';
import type { PageMemory } from './page-memory';
import type { Parcel, Parcels } from './parcels';

/** The names under which the program and the bridge script find each other in a page. */
const BINDING = 'tamberlynLine';
const RECEIVER = 'tamberlynReceive';

/** The program's side of the line: who answers what pages ask and hears what they tell. */
export interface Answers {
  ask(channel: string, payload: unknown, page: Page): Promise<unknown>;
  tell(channel: string, payload: unknown, page: Page): void;
}

/** A page that the program opened, in a window of its own or as a layer over one. */
export interface Page {
  readonly isOpen: boolean;
  /** Hands an event to the page; false when there is no page any more. */
  send(channel: string, payload?: unknown): boolean;
  onGone(listener: () => void): () => void;
  /** What the page showed has gone, with it or without it: it crashed, or is loaded anew. */
  onLeft(listener: () => void): () => void;
}

/** What arrives from a page. A message without an id wants no answer. */
interface Message {
  channel: string;
  payload?: unknown;
  id?: number;
}

/** What all pages share at the program's end of their lines. */
export interface LineEnd {
  answers: Answers;
  parcels: Parcels;
  memory: PageMemory;
  browser: Session;
}

/** From this many characters on a message goes as a parcel. */
const PARCEL_SIZE = 100_000;

/** Messages between a page and its host that the program never sees. */
const HOST_CHANNEL = 'host:';

/** The line to one frame of a browser page. Its context changes with every load; who speaks is told by the context. */
export class FramePage implements Page {
  protected readonly session: Session;
  protected readonly end: LineEnd;
  private readonly gone = new Signal();
  readonly onGone = this.gone.subscribe;
  private readonly left = new Signal();
  readonly onLeft = this.left.subscribe;
  private readonly entered = new Signal();
  /** A document has come that hears what is sent from now on; what was sent before it is lost. */
  readonly onEntered = this.entered.subscribe;
  /** What the bridge script tells the host alone. */
  protected readonly notes = new Signal<{ name: string; payload: unknown }>();
  private open = true;
  private context: number | null = null;
  /** The element of this load that takes parcels. */
  private inbox: string | undefined;
  /** By their names: what a page could not read is told once more without a file. */
  private readonly underWay = new Map<string, string>();

  constructor(session: Session, end: LineEnd) {
    this.session = session;
    this.end = end;
  }

  /** The page was loaded, for the first time or anew. */
  async enter(context: number) {
    this.leave();
    this.context = context;
    this.inbox = undefined;
    this.entered.emit();
    const inbox = await this.evaluate(`${RECEIVER}.inbox`);
    if (this.context === context) this.inbox = inbox?.objectId;
  }

  get isOpen() {
    return this.open;
  }

  send(channel: string, payload?: unknown): boolean {
    if (this.open) this.deliver(this.context, { channel, payload });
    return this.open;
  }

  /** Nobody is left in the page who waits for anything. */
  protected leave() {
    this.context = null;
    this.underWay.clear();
    this.left.emit();
  }

  /** The page is gone for good. */
  depart() {
    if (!this.open) return;
    this.open = false;
    this.leave();
    this.gone.emit();
  }

  receive(text: string) {
    const { channel, payload, id } = JSON.parse(text) as Message;
    if (channel === 'host:unpacked') this.endParcel(String(payload), true);
    else if (channel === 'host:unreadable') this.endParcel(String(payload), false);
    else if (channel.startsWith(HOST_CHANNEL))
      this.notes.emit({ name: channel.slice(HOST_CHANNEL.length), payload });
    else if (id === undefined) this.end.answers.tell(channel, payload, this);
    else this.answer(id, channel, payload);
  }

  private async answer(id: number, channel: string, payload: unknown) {
    const context = this.context;
    try {
      this.deliver(context, { id, payload: await this.end.answers.ask(channel, payload, this) });
    } catch (error) {
      const { code } = Object(error) as { code?: unknown };
      this.deliver(context, { id, error: String(error), code });
    }
  }

  /** A page that went away or was loaded again since it asked misses nothing: nobody there waits any more. */
  private deliver(context: number | null, message: object) {
    const json = JSON.stringify(message);
    if (context === null || context !== this.context) return;
    const parcel = json.length > PARCEL_SIZE && this.inbox ? this.end.parcels.pack(json) : null;
    if (parcel) this.sendParcel(parcel, json);
    else this.speak(json);
  }

  /** Written out in a script, a text that nests deeply could not be read. */
  private speak(json: string) {
    this.evaluate(`${RECEIVER}(JSON.parse(${JSON.stringify(json)}));0`);
  }

  private sendParcel({ name, path }: Parcel, json: string) {
    this.underWay.set(name, json);
    const sent = this.session.send('DOM.setFileInputFiles', { objectId: this.inbox, files: [path] });
    sent.catch(() => this.endParcel(name, false));
  }

  private endParcel(name: string, hasArrived: boolean) {
    const json = this.underWay.get(name);
    this.underWay.delete(name);
    this.end.parcels.remove(name);
    if (json && !hasArrived) this.speak(json);
  }

  protected async evaluate(expression: string, userGesture = false) {
    if (this.context === null || !this.open) return undefined;
    const contextId = this.context;
    const evaluated = this.session.send('Runtime.evaluate', { contextId, expression, userGesture });
    return evaluated.then(
      ({ result }) => result,
      () => undefined,
    );
  }
}

/** The bridge script as it runs in every page before the page's own scripts: the only holder of the binding. */
export function bridgeSource(script: string, environment: Record<string, string | undefined>): string {
  const line = JSON.stringify({ binding: BINDING, receiver: RECEIVER, environment });
  return `(function (line) {${script}\n})(${line});`;
}

/** Lays the line into a browser page, for this load and every later one. */
export async function layLine(
  session: Session,
  source: string,
  pageOf: (frame: string) => FramePage | undefined,
) {
  const speakers = new Map<number, FramePage>();
  session.on('Runtime.executionContextCreated', ({ context }) => {
    const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean };
    const page = isDefault && pageOf(frameId);
    if (!page) return;
    speakers.set(context.id, page);
    page.enter(context.id);
  });
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
    speakers.delete(executionContextId),
  );
  session.on('Runtime.executionContextsCleared', () => speakers.clear());
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === BINDING) speakers.get(executionContextId)?.receive(payload);
  });
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    // Otherwise the browser reads a page's whole script again as soon as an error is made in it.
    session.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
    session.send('Runtime.addBinding', { name: BINDING }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
  ]);
}
