import { setMaxListeners } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { ConnectionSecrets } from '../connecting/secrets';
import {
  ANSWER_TOO_LONG,
  CONNECTION_LOST,
  forwardsTo,
  NOT_A_MODEL_SERVER,
  ServiceError,
} from '../errors/service-error';

/** The longest delay of a timer, in milliseconds. */
export const NO_TIMEOUT = 2 ** 31 - 1;

/** The limit for a line of a response, or a message of a socket. Even a last line that repeats the whole answer is shorter. */
export const MAX_LINE_BYTES = 10_000_000;
const LINE_END = 10;

/**
 * A `fetch` without a time limit. The built-in one gives up after five minutes of silence, and a large local model may
 * read a long chapter for longer than that. `baseUrl` is the address to which a library adds its paths.
 */
export function fetchWithoutTimeout({ credentials }: ConnectionSecrets, baseUrl?: string): typeof fetch {
  return async (input, init = {}) => {
    const url = new URL(input instanceof Request ? input.url : input);
    const headers = new Headers(init.headers);
    if (credentials) headers.set('authorization', `Basic ${Buffer.from(credentials).toString('base64')}`);
    const { method = 'GET', signal } = init;
    signal?.throwIfAborted();
    // A connection test sends a request for each model, all with the same signal. Node would warn about its many
    // listeners.
    if (signal) setMaxListeners(0, signal);
    // Node's modules for requests would slow down the start of the program, so they are loaded here.
    const [{ request }, { ReadableStream }] = await Promise.all([
      url.protocol === 'https:' ? import('node:https') : import('node:http'),
      import('node:stream/web'),
    ]);
    const answer = await new Promise<IncomingMessage>((resolve, reject) => {
      const options = {
        method,
        headers: Object.fromEntries(headers),
        signal: signal ?? undefined,
        // Each request has a connection of its own, because the server may just have closed an earlier one.
        agent: false,
      };
      const fail = (cause: Error) =>
        reject(signal?.aborted ? signal.reason : new TypeError('fetch failed', { cause }));
      request(url, options, resolve).on('error', fail).end(init.body);
    });
    if (answer.headers['content-type']?.startsWith('text/html') && answer.statusCode === 200) {
      answer.destroy();
      return Response.json({ error: NOT_A_MODEL_SERVER }, { status: 404 });
    }
    const { statusCode: status = 0, statusMessage: statusText, headers: answerHeaders } = answer;
    if (answerHeaders.location && status >= 300 && status < 400) {
      answer.destroy();
      // The request does not follow, because its key may be meant for this host only.
      const address = forwardedAddress(new URL(answerHeaders.location, url), url, baseUrl);
      return Response.json({ error: forwardsTo(address) }, { status: 400 });
    }
    // With these headers the services' libraries would wait for up to a minute before they try again.
    for (const name of ['retry-after', 'retry-after-ms']) delete answerHeaders[name];
    const entries = Object.entries(answerHeaders).map(([name, value]): [string, string] => [
      name,
      String(value),
    ]);
    const isEmpty = status === 204 || status === 304;
    const body = isEmpty
      ? null
      : (ReadableStream.from(wholeLines(bytesOf(answer, signal))) as unknown as string);
    return new Response(body, { status, statusText, headers: entries });
  };
}

/** The address that the writer would have to enter: without the path of this request, and without a key in its query. */
function forwardedAddress({ origin, pathname }: URL, request: URL, baseUrl?: string): string {
  const basePath = baseUrl ? new URL(baseUrl).pathname.replace(/\/$/, '') : '';
  const ownPath = request.pathname.slice(basePath.length);
  return origin + (pathname.endsWith(ownPath) ? pathname.slice(0, -ownPath.length) : pathname);
}

/**
 * Passes on whole lines only. The services' libraries search the whole unfinished line again with each piece, which
 * would block the program for a long one, and an endless line would fill the memory.
 */
async function* wholeLines(pieces: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  const unfinishedLine: Uint8Array[] = [];
  let length = 0;
  for await (const piece of pieces) {
    const end = piece.lastIndexOf(LINE_END) + 1;
    if (end) yield Buffer.concat([...unfinishedLine.splice(0), piece.subarray(0, end)]);
    length = (end ? 0 : length) + piece.length - end;
    if (length > MAX_LINE_BYTES) throw new ServiceError(ANSWER_TOO_LONG);
    unfinishedLine.push(piece.subarray(end));
  }
  if (length) yield Buffer.concat(unfinishedLine);
}

async function* bytesOf(answer: IncomingMessage, signal?: AbortSignal | null): AsyncGenerator<Uint8Array> {
  try {
    yield* answer;
  } catch {
    signal?.throwIfAborted();
    throw new ServiceError(CONNECTION_LOST);
  }
}
