import { LMStudioClient } from '@lmstudio/sdk';
import { settingOf } from '#shared/models/settings';
import { logger } from '../../../storage/logging';
import { normalizeEndpoint } from '../../connecting/addresses';
import type { Access } from '../client';

const log = logger.child('LM_STUDIO');
const note = (...words: unknown[]) =>
  log.trace('The client of LM Studio says:', { words: words.map(String) });

/** The library refuses a password in the address, though its socket knows what to do with one. */
class Client extends LMStudioClient {
  validateBaseUrlOrThrow() {}
}

/** In milliseconds: for a server that is to hear that nobody wants its answer any more. */
const TIME_FOR_GOODBYE = 2000;

/**
 * Speaks to an LM Studio server and hangs up afterwards. `talk` gets a signal of its own: the library answers to one
 * that comes after the end by calling again.
 */
export async function withServer<Result>(
  { connection, secrets }: Access,
  signal: AbortSignal,
  talk: (client: LMStudioClient, signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const address = new URL(normalizeEndpoint(settingOf(connection, 'endpoint'), 'ws'));
  const [username = '', password = ''] = secrets.credentials?.split(/:(.*)/s).map(encodeURIComponent) ?? [];
  Object.assign(address, { username, password });
  const client = new Client({
    baseUrl: address.href.replace(/\/$/, ''),
    verboseErrorMessages: false,
    logger: { info: note, warn: note, error: note, debug: note },
  });
  const line = new AbortController();
  const leave = () => {
    line.abort(signal.reason);
    setTimeout(() => hangUp(client), TIME_FOR_GOODBYE).unref();
  };
  signal.addEventListener('abort', leave, { once: true });
  try {
    return await talk(client, line.signal);
  } finally {
    signal.removeEventListener('abort', leave);
    hangUp(client);
  }
}

interface Port {
  transport?: { ws?: { terminate(): void } | null };
}

/** The library itself waits for every answer before it closes a socket, and some never come. */
function hangUp(client: LMStudioClient) {
  for (const port of Object.values(client) as (Port | null)[]) port?.transport?.ws?.terminate();
}
