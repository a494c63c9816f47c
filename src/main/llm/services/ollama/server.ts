/*
 * Sends one request to the endpoint in the connection's settings and hands back the response with
 * its body unread, so the caller decides how to read it. A failure status becomes a ServiceError
 * here, which spares callers a check of `ok`.
 */
import { settingOf } from '#shared/models/settings';
import { normalizeEndpoint } from '../../connecting/addresses';
import { errorTextOf, ServiceError } from '../../errors/service-error';
import type { Access } from '../client';
import { fetchWithoutTimeout } from '../fetch-without-timeout';

/** Sends a request to an Ollama server. Throws with the server's own message when it fails. */
export async function requestOllama(
  { connection, secrets }: Access,
  path: string,
  { body, signal }: { body?: object; signal?: AbortSignal } = {},
): Promise<Response> {
  const endpoint = settingOf(connection, 'endpoint');
  if (!endpoint) throw new Error('Ollama endpoint is missing. Update the connection and try again.');
  // A path with a leading slash, such as `/api/show`, replaces any path in the base address.
  const answer = await fetchWithoutTimeout(secrets)(new URL(path, normalizeEndpoint(endpoint, 'http')), {
    signal,
    ...(body && {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    }),
  });
  if (answer.ok) return answer;
  throw new ServiceError(errorTextOf(await answer.text()) ?? `Ollama returned HTTP ${answer.status}`);
}
