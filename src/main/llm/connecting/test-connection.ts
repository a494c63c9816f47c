import { providerDefinitions } from '#shared/models/providers';
import { addressOf, describeMissingSetting } from '#shared/models/settings';
import { isEmptyModelTraits, resolveModelTraits } from '#shared/models/traits';
import type { ProviderConnection, ProviderModel } from '#shared/records/models';
import { definedFields } from '../../records/patches';
import { logger } from '../../storage/logging';
import type { LlmProvidersModel } from '../connections';
import { toUserFacingError } from '../errors/messages';
import { ServiceError } from '../errors/service-error';
import type { Access, ListedModel } from '../services/client';
import { clientFor } from '../services/clients';
import { rejectOnAbort } from '../services/reject-on-abort';

const log = logger.child('LLM_PROVIDERS_MODEL');

const TEST_TIMEOUT_MS = 30_000;

/**
 * Tests a connection by listing its models, and stores them. When the writer changes the settings meanwhile, the test
 * starts again with the new ones.
 */
export async function testConnection(
  connections: LlmProvidersModel,
  id: string,
  timeoutMs = TEST_TIMEOUT_MS,
): Promise<ProviderConnection> {
  let outdated: AbortController;
  const stopWatching = connections.serviceChanged.subscribe((changedId) => {
    if (changedId === id) outdated.abort();
  });
  try {
    for (;;) {
      outdated = new AbortController();
      const signal = AbortSignal.any([AbortSignal.timeout(timeoutMs), outdated.signal]);
      const tested = await testOnce(connections, id, signal);
      if (tested) return tested;
    }
  } finally {
    stopWatching();
  }
}

/** One test. Null when the settings have changed since it began. */
async function testOnce(connections: LlmProvidersModel, id: string, signal: AbortSignal) {
  const access = await connections.accessTo(id);
  const { connection, secrets } = access;
  const { providerKey } = connection;
  const endpoint = addressOf(connection);
  const origin = { connectionId: id, providerKey, target: endpoint };
  const lastTestedAt = new Date().toISOString();
  log.info('Testing LLM provider connection.', origin);
  try {
    const chat = await findModels(access, signal);
    const modelsCache = { fetchedAt: lastTestedAt, chat };
    const stored = connections.storeOutcome(access, {
      lastStatus: 'connected',
      lastTestedAt,
      modelsCache,
    });
    if (stored)
      log.info('LLM provider connection test succeeded.', { ...origin, modelsAvailable: chat.length });
    return stored;
  } catch (error) {
    if (!connections.storeOutcome(access, { lastStatus: 'error', lastTestedAt })) return null;
    const readable = toUserFacingError({ error, providerKey, secrets, ...(endpoint && { endpoint }) });
    log.warn('LLM provider connection test failed.', { ...origin, error: readable.message });
    throw readable;
  }
}

async function findModels(access: Access, signal: AbortSignal): Promise<ProviderModel[]> {
  const { connection } = access;
  const { displayName } = providerDefinitions[connection.providerKey];
  const missingSetting = describeMissingSetting(connection);
  if (missingSetting) throw new ServiceError(missingSetting);
  const client = await clientFor(connection.providerKey);
  const listed = await Promise.race([client.listModels(access, signal), rejectOnAbort(signal)]);
  if (listed.length > 0) return describe(listed, connection);
  const address = addressOf(connection);
  throw new ServiceError(
    `Unable to fetch models from ${displayName}${address ? ` (${address})` : ''}. Check the connection details and make sure the service is running.`,
  );
}

/**
 * The models in the form in which they are stored. A local server may not report everything each time, so earlier
 * details are kept.
 */
function describe(listed: ListedModel[], { providerKey, modelsCache }: ProviderConnection): ProviderModel[] {
  const isLocal = providerKey === 'lmstudio' || providerKey === 'ollama';
  const before = isLocal ? (modelsCache?.chat ?? []) : [];
  const seenIds = new Set<string>();
  const models = listed.flatMap(({ alsoKnownAs = [], ...model }) => {
    if (seenIds.has(model.id)) return [];
    seenIds.add(model.id);
    const {
      capabilities: known,
      maxContextLength,
      runtimeContextLength,
      loadedInstance,
    } = before.find(({ id }) => id === model.id) ?? {};
    const capabilities = { ...known, ...model.capabilities };
    const traits = resolveModelTraits({ candidates: [model.id, model.name, ...alsoKnownAs], capabilities });
    return {
      ...definedFields({ maxContextLength, runtimeContextLength, loadedInstance }),
      ...model,
      ...(Object.keys(capabilities).length > 0 && { capabilities }),
      ...(!isEmptyModelTraits(traits) && { traits }),
    };
  });
  return models.sort((one, other) => one.name.localeCompare(other.name, undefined, { sensitivity: 'base' }));
}
