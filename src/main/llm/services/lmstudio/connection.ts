import { LMStudioClient } from '@lmstudio/sdk';
import { toError } from '#shared/errors';
import { addressOf, settingOf } from '#shared/models/settings';
import { logger } from '../../../storage/logging';
import { normalizeEndpoint } from '../../connecting/addresses';
import { errorTextOf, ServiceError } from '../../errors/service-error';
import type { Access } from '../client';
import { MAX_LINE_BYTES } from '../fetch-without-timeout';
import { requestLmStudio } from './http-request';

const log = logger.child('LM_STUDIO');

/** A client that accepts a password in the address. The library refuses it, though its socket supports it. */
class Client extends LMStudioClient {
  validateBaseUrlOrThrow() {}
}

/** The time for a cancellation to reach the server before the socket is closed. */
const CANCEL_TIMEOUT_MS = 2000;

/**
 * Opens a connection to an LM Studio server while `run` is working. `run` must use the signal that it gets: when the
 * outer signal aborts after the end, the library would start a new call.
 */
export async function withServer<Result>(
  access: Access,
  signal: AbortSignal,
  run: (client: LMStudioClient, signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  // The run may have been cancelled while this library was loading. Without this, the model would still write its
  // answer.
  signal.throwIfAborted();
  const { connection, secrets } = access;
  const address = new URL(normalizeEndpoint(settingOf(connection, 'endpoint'), 'ws'));
  const [username = '', password = ''] = secrets.credentials?.split(/:(.*)/s).map(encodeURIComponent) ?? [];
  Object.assign(address, { username, password });
  const baseUrl = address.href.replace(/\/$/, '');
  // The library logs the address that it cannot reach, with the password and a key in it.
  const logTrace = (...words: unknown[]) =>
    log.trace('The client of LM Studio says:', {
      words: words.map((word) => String(word).replaceAll(baseUrl, addressOf(connection)!)),
    });
  const client = new Client({
    baseUrl,
    verboseErrorMessages: false,
    logger: { info: logTrace, warn: logTrace, error: logTrace, debug: logTrace },
  });
  const ownSignal = new AbortController();
  const cancel = () => {
    ownSignal.abort(signal.reason);
    setTimeout(() => closeSockets(client), CANCEL_TIMEOUT_MS).unref();
  };
  limitMessages(client);
  signal.addEventListener('abort', cancel, { once: true });
  try {
    return await run(client, ownSignal.signal);
  } catch (error) {
    if (!/unexpected server response: 3/i.test(toError(error).message)) throw error;
    // The library does not tell where the server forwards a socket. The answer to a request does.
    const answer = await requestLmStudio(access, '/api/v1/models', { signal });
    throw new ServiceError(errorTextOf(await answer.text()) ?? toError(error).message);
  } finally {
    signal.removeEventListener('abort', cancel);
    closeSockets(client);
  }
}

interface Transport {
  ws?: { terminate(): void; _receiver: { _maxPayload: number } } | null;
  onWsOpen(): void;
}

const transportsOf = (client: LMStudioClient) =>
  Object.values(client).flatMap((port: { transport?: Transport } | null) => port?.transport ?? []);

/** Limits each message of the server. The library has no option for it, and would parse one of 100 MB. */
function limitMessages(client: LMStudioClient) {
  for (const transport of transportsOf(client)) {
    const { onWsOpen } = transport;
    transport.onWsOpen = () => {
      transport.ws!._receiver._maxPayload = MAX_LINE_BYTES;
      onWsOpen.call(transport);
    };
  }
}

/** Closes the sockets. The library would first wait for all answers, and some never come. */
function closeSockets(client: LMStudioClient) {
  for (const { ws } of transportsOf(client)) ws?.terminate();
}
