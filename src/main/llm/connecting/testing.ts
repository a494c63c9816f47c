import { providerDefinitions } from '#shared/models/providers';
import { describeMissingSetting, targetOf } from '#shared/models/settings';
import { isEmptyModelTraits, resolveModelTraits } from '#shared/models/traits';
import type { ProviderConnection, ProviderModel } from '#shared/records/models';
import { given } from '../../records/patches';
import { logger } from '../../storage/logging';
import type { LlmProvidersModel } from '../connections';
import { ServiceFault } from '../errors/fault';
import { toUserFacingError } from '../errors/messages';
import type { Access, ListedModel } from '../services/client';
import { clientFor } from '../services/clients';
import { untilAborted } from '../services/until-aborted';

const log = logger.child('LLM_PROVIDERS_MODEL');

/** In milliseconds. */
const TIME_FOR_TEST = 30_000;

/**
 * Asks a service for its models and keeps them with the connection. When the writer changes the settings meanwhile,
 * the test starts over with the new ones at once.
 */
export async function testConnection(
  connections: LlmProvidersModel,
  id: string,
  timeLimit = TIME_FOR_TEST,
): Promise<ProviderConnection> {
  let outdated: AbortController;
  const stopWatching = connections.redirected.subscribe((redirected) => {
    if (redirected === id) outdated.abort();
  });
  try {
    for (;;) {
      outdated = new AbortController();
      const signal = AbortSignal.any([AbortSignal.timeout(timeLimit), outdated.signal]);
      const tested = await testOnce(connections, id, signal);
      if (tested) return tested;
    }
  } finally {
    stopWatching();
  }
}

/** Null when the settings are no longer those that were tested. */
async function testOnce(connections: LlmProvidersModel, id: string, signal: AbortSignal) {
  const access = await connections.accessTo(id);
  const { connection, secrets } = access;
  const { providerKey } = connection;
  const endpoint = targetOf(connection);
  const origin = { connectionId: id, providerKey, target: endpoint };
  const lastTestedAt = new Date().toISOString();
  log.info('Testing LLM provider connection.', origin);
  try {
    const chat = await findModels(access, signal);
    const modelsCache = { fetchedAt: lastTestedAt, chat };
    const stored = connections.keepTest(access, { lastStatus: 'connected', lastTestedAt, modelsCache });
    if (stored)
      log.info('LLM provider connection test succeeded.', { ...origin, modelsAvailable: chat.length });
    return stored;
  } catch (error) {
    if (!connections.keepTest(access, { lastStatus: 'error', lastTestedAt })) return null;
    const told = toUserFacingError({ error, providerKey, secrets, ...(endpoint && { endpoint }) });
    log.warn('LLM provider connection test failed.', { ...origin, error: told.message });
    throw told;
  }
}

async function findModels(access: Access, signal: AbortSignal): Promise<ProviderModel[]> {
  const { connection } = access;
  const { displayName } = providerDefinitions[connection.providerKey];
  const missing = describeMissingSetting(connection);
  if (missing) throw new ServiceFault(missing);
  const client = await clientFor(connection.providerKey);
  const listed = await Promise.race([client.listModels(access, signal), untilAborted(signal)]);
  if (listed.length > 0) return describe(listed, connection);
  const place = targetOf(connection);
  throw new ServiceFault(
    `Unable to fetch models from ${displayName}${place ? ` (${place})` : ''}. Check the connection details and make sure the service is running.`,
  );
}

/** The models as they are kept. What a local server does not tell today it may have told before. */
function describe(listed: ListedModel[], { providerKey, modelsCache }: ProviderConnection): ProviderModel[] {
  const isLocal = providerKey === 'lmstudio' || providerKey === 'ollama';
  const before = isLocal ? (modelsCache?.chat ?? []) : [];
  const named = new Set<string>();
  const models = listed.flatMap(({ alsoKnownAs = [], ...model }) => {
    if (named.has(model.id)) return [];
    named.add(model.id);
    const {
      capabilities: known,
      maxContextLength,
      runtimeContextLength,
    } = before.find(({ id }) => id === model.id) ?? {};
    const capabilities = { ...known, ...model.capabilities };
    const traits = resolveModelTraits({ candidates: [model.id, model.name, ...alsoKnownAs], capabilities });
    return {
      ...given({ maxContextLength, runtimeContextLength }),
      ...model,
      ...(Object.keys(capabilities).length > 0 && { capabilities }),
      ...(!isEmptyModelTraits(traits) && { traits }),
    };
  });
  return models.sort((one, other) => one.name.localeCompare(other.name, undefined, { sensitivity: 'base' }));
}
