import { AsyncLocalStorage } from 'node:async_hooks';
import { Signal } from '#shared/signal';
import type { Session } from './devtools-connection';
import type { LocalStorageFlush } from './local-storage-flush';
import type { MessageFile, MessageFiles } from './message-files';

/** Global names in a page by which the program and the bridge script find each other. */
const BINDING = 'tamberlynLine';
const RECEIVER = 'tamberlynReceive';

/** Handles the requests and messages of all pages. */
export interface PageHandler {
  handleRequest(channel: string, payload: unknown, page: Page): Promise<unknown>;
  handleMessage(channel: string, payload: unknown, page: Page): void;
}

/** A page that the program opened, in a window of its own or as a layer over one. */
export interface Page {
  readonly isOpen: boolean;
  /** Sends an event to the page; false when the page has closed. */
  send(channel: string, payload?: unknown): boolean;
  /** The page has closed for good. */
  onGone(listener: () => void): () => void;
  /** The document has gone: the page closed, crashed, or loads again. */
  onLeft(listener: () => void): () => void;
}

/** A message of a page. One without an id expects no answer. */
interface Message {
  channel: string;
  payload?: unknown;
  id?: number;
}

/** The request that the program is answering. */
export const currentRequest = new AsyncLocalStorage<{
  /** Stands for the loaded page, which counts its requests anew after a reload. */
  document: object;
  number: number;
}>();

/** The parts of the host that all pages share. */
export interface HostServices {
  handler: PageHandler;
  messageFiles: MessageFiles;
  localStorage: LocalStorageFlush;
  browser: Session;
}

/** Messages of this many characters and more are sent as files. */
const FILE_MESSAGE_LENGTH = 100_000;

/** The prefix of messages between a page's bridge script and the host, which the program does not see. */
const HOST_CHANNEL = 'host:';

/**
 * The connection to one frame of a browser page. Each load creates a new JavaScript context, by which messages are told
 * apart.
 */
export class FramePage implements Page {
  private readonly gone = new Signal();
  readonly onGone = this.gone.subscribe;
  private readonly left = new Signal();
  readonly onLeft = this.left.subscribe;
  private readonly entered = new Signal();
  /** A new document has loaded. It receives everything that is sent from now on, and nothing that was sent before. */
  readonly onEntered = this.entered.subscribe;
  /** Messages of the bridge script that are meant for the host. */
  protected readonly hostMessages = new Signal<{ name: string; payload: unknown }>();
  private open = true;
  private context: number | null = null;
  private document = {};
  /** The file input of the current document, through which large messages arrive. */
  private inbox: string | undefined;
  /**
   * Large messages that the page has not confirmed, by file name. One that it cannot read is sent again without a file.
   */
  private readonly unconfirmed = new Map<string, string>();

  constructor(
    protected readonly session: Session,
    protected readonly host: HostServices,
  ) {}

  /** Connects to the context of a newly loaded document. */
  async enter(context: number) {
    this.leave();
    this.context = context;
    this.document = {};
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

  /** Forgets the context: nobody in the page waits for answers any more. */
  protected leave() {
    this.context = null;
    this.unconfirmed.clear();
    this.left.emit();
  }

  /** Closes the connection for good. */
  disconnect() {
    if (!this.open) return;
    this.open = false;
    this.leave();
    this.gone.emit();
  }

  receive(text: string) {
    const { channel, payload, id } = JSON.parse(text) as Message;
    if (channel === 'host:unpacked') this.endFile(String(payload), { hasArrived: true });
    else if (channel === 'host:unreadable') this.endFile(String(payload), { hasArrived: false });
    else if (channel.startsWith(HOST_CHANNEL))
      this.hostMessages.emit({ name: channel.slice(HOST_CHANNEL.length), payload });
    else if (id === undefined) this.host.handler.handleMessage(channel, payload, this);
    else this.answer(id, channel, payload);
  }

  private async answer(id: number, channel: string, payload: unknown) {
    const context = this.context;
    try {
      const request = { document: this.document, number: id };
      const handle = () => this.host.handler.handleRequest(channel, payload, this);
      this.deliver(context, { id, payload: await currentRequest.run(request, handle) });
    } catch (error) {
      const { code } = Object(error) as { code?: unknown };
      this.deliver(context, { id, error: String(error), code });
    }
  }

  /**
   * Sends to the document that asked. When the page has closed or loaded again since, nobody there waits for the
   * answer.
   */
  private deliver(context: number | null, message: object) {
    const json = JSON.stringify(message);
    if (context === null || context !== this.context) return;
    const file = json.length > FILE_MESSAGE_LENGTH && this.inbox ? this.host.messageFiles.write(json) : null;
    if (file) this.sendFile(file, json);
    else this.sendDirectly(json);
  }

  /**
   * Sends JSON as a string that the page parses. As a literal in the script, deeply nested data would overflow the
   * parser's stack.
   */
  private sendDirectly(json: string) {
    this.evaluate(`${RECEIVER}(JSON.parse(${JSON.stringify(json)}))`);
  }

  private sendFile({ name, path }: MessageFile, json: string) {
    this.unconfirmed.set(name, json);
    const sent = this.session.send('DOM.setFileInputFiles', { objectId: this.inbox, files: [path] });
    sent.catch(() => this.endFile(name, { hasArrived: false }));
  }

  private endFile(name: string, { hasArrived }: { hasArrived: boolean }) {
    const json = this.unconfirmed.get(name);
    this.unconfirmed.delete(name);
    this.host.messageFiles.remove(name);
    if (json && !hasArrived) this.sendDirectly(json);
  }

  /** Evaluates a script in the current document; undefined when that has gone. */
  protected async evaluate(expression: string, { userGesture = false } = {}) {
    if (this.context === null || !this.open) return undefined;
    const contextId = this.context;
    const evaluated = this.session.send('Runtime.evaluate', { contextId, expression, userGesture });
    return evaluated.then(
      ({ result }) => result,
      () => undefined,
    );
  }
}

/**
 * The bridge script with its settings. It runs in every page before the page's own scripts, so that only it gets hold
 * of the binding.
 */
export function bridgeSource(script: string, environment: Record<string, string | undefined>): string {
  const connection = JSON.stringify({ binding: BINDING, receiver: RECEIVER, environment });
  return `(function (connection) {${script}\n})(${connection});`;
}

/** Connects all frames of a browser page, for this load and every later one. */
export async function connectPages(
  session: Session,
  source: string,
  pageOf: (frameId: string) => FramePage | undefined,
) {
  const pagesByContext = new Map<number, FramePage>();
  session.on('Runtime.executionContextCreated', ({ context }) => {
    const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean };
    // Other contexts of a frame, such as the one that opens windows, have no bridge script.
    const page = isDefault && pageOf(frameId);
    if (!page) return;
    pagesByContext.set(context.id, page);
    page.enter(context.id);
  });
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
    pagesByContext.delete(executionContextId),
  );
  session.on('Runtime.executionContextsCleared', () => pagesByContext.clear());
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === BINDING) pagesByContext.get(executionContextId)?.receive(payload);
  });
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    // Without this, the browser parses a page's whole script again whenever an error is created, to write its stack.
    session.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
    session.send('Runtime.addBinding', { name: BINDING }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
  ]);
}
