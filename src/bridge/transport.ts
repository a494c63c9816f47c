/** The page's side of the connection to the program. */

/** The settings that the host passes to this script alone. */
declare const connection: {
  binding: string;
  receiver: string;
  environment: Record<string, string | undefined>;
};

type Listener = (payload: unknown) => void;
type Incoming =
  { channel: string; payload: unknown } | { id: number; payload?: unknown; error?: string; code?: unknown };

const page = globalThis as unknown as Record<string, unknown>;
// The binding is taken out of the page, so that only this script can send through it.
const sendToHost = page[connection.binding] as (message: string) => void;
delete page[connection.binding];

/** Whether the program opened this page, as a window or as a layer over one. Other documents get no bridge. */
export const isOwnPage =
  location.protocol === 'https:' &&
  (window.top === window || new URLSearchParams(location.search).has('layer'));

export const environment = connection.environment;

const listeners = new Map<string, Set<Listener>>();
const pendingRequests = new Map<number, { resolve: Listener; reject: Listener; channel: string }>();
let lastId = 0;

function post(message: { channel: string; payload?: unknown; id?: number }) {
  sendToHost(JSON.stringify(message));
}

export function send(channel: string, payload?: unknown) {
  post({ channel, payload });
}

export function request(channel: string, payload?: unknown): Promise<unknown> {
  return new Promise((resolve, reject) => {
    lastId += 1;
    pendingRequests.set(lastId, { resolve, reject, channel });
    post({ channel, payload, id: lastId });
  });
}

/** The number of the last request. Whatever the page does now comes after it, and before the next one. */
export const lastRequest = () => lastId;

/** Whether the program still owes the page an answer. */
export const isAnswerDue = () => pendingRequests.size > 0;

/** Adds a listener. The same function can be added twice, and each one is removed on its own. */
export function on(channel: string, listener: Listener): () => void {
  const wrapper: Listener = (payload) => listener(payload);
  const all = listeners.get(channel) ?? new Set();
  listeners.set(channel, all.add(wrapper));
  return () => all.delete(wrapper);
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
  const file = inbox.files![0]!;
  const content = file.text().catch(() => undefined);
  enqueue(async () => {
    const message = await content;
    // The host deletes the file now, and sends an unreadable message again without one.
    send(message === undefined ? 'host:unreadable' : 'host:unpacked', file.name);
    if (message !== undefined) handle(JSON.parse(message));
  });
});

/** Runs a step after all earlier ones. */
function enqueue(step: () => void | Promise<void>) {
  const next = (reading ?? Promise.resolve()).then(step).catch(reportError);
  reading = next;
  next.then(() => {
    if (reading === next) reading = undefined;
  });
}

function receive(message: Incoming) {
  if (reading) enqueue(() => handle(message));
  else handle(message);
}

function handle(message: Incoming) {
  if ('channel' in message) {
    for (const listener of [...(listeners.get(message.channel) ?? [])])
      callListener(listener, message.payload);
    return;
  }
  const pending = pendingRequests.get(message.id);
  pendingRequests.delete(message.id);
  const { error, code } = message;
  if (error === undefined) return pending?.resolve(message.payload);
  const text = `Error invoking remote method '${pending?.channel}': ${error}`;
  pending?.reject(Object.assign(new Error(text), { code }));
}

/** Calls a listener. One that throws does not keep the event from the next. */
function callListener(listener: Listener, payload: unknown) {
  try {
    listener(payload);
  } catch (error) {
    reportError(error);
  }
}

if (isOwnPage) Object.defineProperty(page, connection.receiver, { value: Object.assign(receive, { inbox }) });
