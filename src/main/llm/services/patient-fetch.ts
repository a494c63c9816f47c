import { setMaxListeners } from 'node:events';
import { type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { ReadableStream } from 'node:stream/web';
import type { ConnectionSecrets } from '../connecting/secrets';
import { BROKEN_OFF, NO_SERVICE, ServiceFault, TOO_LONG } from '../errors/fault';

/** In milliseconds; the longest time that a timer knows. */
export const FOREVER = 2 ** 31 - 1;

/** In bytes. No answer of a model is so long, even where its last line says all of it again. */
const LONGEST_LINE = 10_000_000;
const LINE_END = 10;

/**
 * A `fetch` that waits as long as the writer does. The usual one gives up after five minutes of silence, and a large
 * model on a small machine reads a long chapter for longer than that.
 */
export function patientFetch({ credentials }: ConnectionSecrets = {}): typeof fetch {
  return async (input, init = {}) => {
    const url = new URL(input instanceof Request ? input.url : input);
    const headers = new Headers(init.headers);
    if (credentials) headers.set('authorization', `Basic ${Buffer.from(credentials).toString('base64')}`);
    const { method = 'GET', signal } = init;
    signal?.throwIfAborted();
    // A test asks for many models at once, and one signal ends it.
    if (signal) setMaxListeners(0, signal);
    const answer = await new Promise<IncomingMessage>((resolve, reject) => {
      const request = url.protocol === 'https:' ? requestHttps : requestHttp;
      const options = {
        method,
        headers: Object.fromEntries(headers),
        signal: signal ?? undefined,
        agent: false,
      };
      const fail = (cause: Error) =>
        reject(signal?.aborted ? signal.reason : new TypeError('fetch failed', { cause }));
      request(url, options, resolve).on('error', fail).end(init.body);
    });
    if (answer.headers['content-type']?.startsWith('text/html') && answer.statusCode === 200) {
      answer.destroy();
      return Response.json({ error: NO_SERVICE }, { status: 404 });
    }
    const { statusCode: status = 0, statusMessage: statusText, headers: said } = answer;
    // The services' libraries would wait for up to a minute before they ask again, and the writer with them.
    for (const name of ['retry-after', 'retry-after-ms']) delete said[name];
    const entries = Object.entries(said).map(([name, value]): [string, string] => [name, String(value)]);
    const isEmpty = status === 204 || status === 304;
    const body = isEmpty
      ? null
      : (ReadableStream.from(wholeLines(bytesOf(answer, signal))) as unknown as string);
    return new Response(body, { status, statusText, headers: entries });
  };
}

/**
 * The services' libraries look through all that they have of a line again with each piece of it. They get whole lines: a
 * long one would hold the program up, and one without end would fill the memory.
 */
async function* wholeLines(pieces: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  const begun: Uint8Array[] = [];
  let length = 0;
  for await (const piece of pieces) {
    const end = piece.lastIndexOf(LINE_END) + 1;
    if (end) yield Buffer.concat([...begun.splice(0), piece.subarray(0, end)]);
    length = (end ? 0 : length) + piece.length - end;
    if (length > LONGEST_LINE) throw new ServiceFault(TOO_LONG);
    begun.push(piece.subarray(end));
  }
  if (length) yield Buffer.concat(begun);
}

async function* bytesOf(answer: IncomingMessage, signal?: AbortSignal | null): AsyncGenerator<Uint8Array> {
  try {
    yield* answer;
  } catch {
    signal?.throwIfAborted();
    throw new ServiceFault(BROKEN_OFF);
  }
}
