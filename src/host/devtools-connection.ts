import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { CDPEvents, CDPSession } from 'puppeteer-core';
import { Signal } from '#shared/signal';

/** A message of the browser: the answer to a command, or an event. */
interface BrowserMessage {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

interface Command {
  method: string;
  resolve: (result: never) => void;
  reject: (error: Error) => void;
}

const MESSAGE_END = 0;

/** The connection to the browser's DevTools protocol: JSON through a pipe, each message closed by a zero byte. */
export class DevToolsConnection {
  private readonly sessions = new Map<string | undefined, Session>();
  private readonly commands = new Map<number, Command>();
  private readonly messages = new Signal<BrowserMessage>();
  /** Every message of the browser, for tools that `write` commands of their own, with ids far above `lastId`. */
  readonly onMessage = this.messages.subscribe;
  private lastId = 0;
  /** The session with the browser itself. */
  readonly browser: Session;

  constructor(
    private readonly writer: Writable,
    reader: Readable,
  ) {
    this.browser = this.session(undefined);
    // When the browser ends, the pipe breaks. `close` handles that; without listeners the errors would end the program.
    writer.on('error', () => {});
    reader.on('error', () => {});
    reader.on('close', () => this.close());
    readMessages(reader, (message) => this.receive(message));
  }

  /** Opens a session with one page. */
  async attach(targetId: string): Promise<Session> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', { targetId, flatten: true });
    return this.session(sessionId);
  }

  write(message: BrowserMessage) {
    this.writer.write(`${JSON.stringify(message)}\0`);
  }

  private session(sessionId: string | undefined): Session {
    const session = new Session((method, params) => this.command(method, params, sessionId));
    this.sessions.set(sessionId, session);
    return session;
  }

  private command(method: string, params: unknown, sessionId: string | undefined): Promise<never> {
    return new Promise((resolve, reject) => {
      if (!this.writer.writable) return reject(browserEnded(method));
      this.lastId += 1;
      this.commands.set(this.lastId, { method, resolve, reject });
      this.write({ id: this.lastId, method, params, sessionId });
    });
  }

  private receive(message: BrowserMessage) {
    const { id, method, params, sessionId, result, error } = message;
    const command = id === undefined ? undefined : this.commands.get(id);
    if (command) {
      this.commands.delete(id!);
      if (error) command.reject(new Error(`${command.method}: ${error.message}`));
      else command.resolve(result as never);
    } else if (method) this.sessions.get(sessionId)?.emit(method, params);
    this.messages.emit(message);
  }

  private close() {
    for (const { method, reject } of this.commands.values()) reject(browserEnded(method));
    this.commands.clear();
  }
}

const browserEnded = (method: string) =>
  new Error(`The browser that draws the windows has ended. (${method})`);

/** The commands and events of the browser, or of one page. */
export class Session {
  private readonly events = new EventEmitter();
  readonly send: CDPSession['send'];

  constructor(command: (method: string, params: unknown) => Promise<never>) {
    this.send = command;
  }

  on<Name extends keyof CDPEvents>(name: Name, listener: (event: CDPEvents[Name]) => void) {
    this.events.on(name, listener);
  }

  emit(name: string, event: unknown) {
    this.events.emit(name, event);
  }
}

function readMessages(reader: Readable, receive: (message: BrowserMessage) => void) {
  let partialMessage: Buffer[] = [];
  reader.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(MESSAGE_END); end >= 0; end = chunk.indexOf(MESSAGE_END, start)) {
      const message = Buffer.concat([...partialMessage, chunk.subarray(start, end)]).toString('utf8');
      partialMessage = [];
      start = end + 1;
      // Each message is handled in a task of its own, so that a listener that throws does not stop the next message.
      queueMicrotask(() => receive(JSON.parse(message)));
    }
    if (start < chunk.length) partialMessage.push(chunk.subarray(start));
  });
}
