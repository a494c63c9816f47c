import { settingOf } from '#shared/models/settings';
import { normalizeEndpoint } from '../../connecting/addresses';
import { errorTextOf, ServiceFault } from '../../errors/fault';
import type { Access } from '../client';
import { patientFetch } from '../patient-fetch';

/** Asks an Ollama server. Whatever it answers but success is a failure in its own words. */
export async function askOllama(
  { connection, secrets }: Access,
  path: string,
  { body, signal }: { body?: object; signal?: AbortSignal } = {},
): Promise<Response> {
  const endpoint = settingOf(connection, 'endpoint');
  if (!endpoint) throw new Error('Ollama endpoint is missing. Update the connection and try again.');
  const answer = await patientFetch(secrets)(new URL(path, normalizeEndpoint(endpoint, 'http')), {
    signal,
    ...(body && {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    }),
  });
  if (answer.ok) return answer;
  throw new ServiceFault(errorTextOf(await answer.text()) ?? `Ollama returned HTTP ${answer.status}`);
}
