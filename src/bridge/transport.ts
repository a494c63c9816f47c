/** The page's side of the connection to the program. */

/** Settings that the host passes to this script alone. */
declare const line: {
  binding: string;
  receiver: string;
  environment: Record<string, string | undefined>;
};

type Listener = (payload: unknown) => void;
type Incoming =
  { channel: string; payload: unknown } | { id: number; payload?: unknown; error?: string; code?: unknown };

const page = globalThis as unknown as Record<string, unknown>;
const post = page[line.binding] as (message: string) => void;
delete page[line.binding];

/** Whether the program opened this page. Other frames and documents get no bridge. */
export const isOwnPage =
  location.protocol === 'https:' &&
  (window.top === window || new URLSearchParams(location.search).has('layer'));

export const environment = line.environment;

const listeners = new Map<string, Set<Listener>>();
const waiting = new Map<number, { resolve: Listener; reject: Listener; channel: string }>();
let lastId = 0;

function send(message: { channel: string; payload?: unknown; id?: number }) {
  post(JSON.stringify(message));
}

export function tell(channel: string, payload?: unknown) {
  send({ channel, payload });
}

export function ask(channel: string, payload?: unknown): Promise<unknown> {
  return new Promise((resolve, reject) => {
    lastId += 1;
    waiting.set(lastId, { resolve, reject, channel });
    send({ channel, payload, id: lastId });
  });
}

export const isAnswerDue = () => waiting.size > 0;

/** Adds a listener. The same function can be added twice, and each one is removed on its own. */
export function on(channel: string, listener: Listener): () => void {
  const own: Listener = (payload) => listener(payload);
  const all = listeners.get(channel) ?? new Set();
  listeners.set(channel, all.add(own));
  return () => all.delete(own);
}

export const countListeners = (channel: string) => listeners.get(channel)?.size ?? 0;

/**
 * The file input through which large messages arrive. Messages that come while a file is read wait, so that the order
 * is kept.
 */
const inbox = document.createElement('input');
let reading: Promise<void> | undefined;
inbox.type = 'file';
inbox.addEventListener('change', () => {
  const parcel = inbox.files![0]!;
  const content = parcel.text().catch(() => undefined);
  follow(async () => {
    const message = await content;
    tell(message === undefined ? 'host:unreadable' : 'host:unpacked', parcel.name);
    if (message !== undefined) take(JSON.parse(message));
  });
});

function follow(step: () => void | Promise<void>) {
  const next = (reading ?? Promise.resolve()).then(step).catch(reportError);
  reading = next;
  next.then(() => {
    if (reading === next) reading = undefined;
  });
}

function receive(message: Incoming) {
  if (reading) follow(() => take(message));
  else take(message);
}

function take(message: Incoming) {
  if ('channel' in message) {
    for (const listener of [...(listeners.get(message.channel) ?? [])]) hear(listener, message.payload);
    return;
  }
  const asked = waiting.get(message.id);
  waiting.delete(message.id);
  const { error, code } = message;
  if (error === undefined) return asked?.resolve(message.payload);
  const told = `Error invoking remote method '${asked?.channel}': ${error}`;
  asked?.reject(Object.assign(new Error(told), { code }));
}

/** Calls a listener. One that throws does not keep the event from the next. */
function hear(listener: Listener, payload: unknown) {
  try {
    listener(payload);
  } catch (error) {
    reportError(error);
  }
}

if (isOwnPage) Object.defineProperty(page, line.receiver, { value: Object.assign(receive, { inbox }) });
