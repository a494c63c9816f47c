import { setMaxListeners } from 'node:events';
import { type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { ReadableStream } from 'node:stream/web';
import type { ConnectionSecrets } from '../connecting/secrets';
import { BROKEN_OFF, NO_SERVICE, ServiceFault } from '../errors/fault';

/** In milliseconds; the longest time that a timer knows. */
export const FOREVER = 2 ** 31 - 1;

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
    const body = isEmpty ? null : (ReadableStream.from(bytesOf(answer, signal)) as unknown as string);
    return new Response(body, { status, statusText, headers: entries });
  };
}

async function* bytesOf(answer: IncomingMessage, signal?: AbortSignal | null): AsyncGenerator<Uint8Array> {
  try {
    yield* answer;
  } catch {
    signal?.throwIfAborted();
    throw new ServiceFault(BROKEN_OFF);
  }
}
