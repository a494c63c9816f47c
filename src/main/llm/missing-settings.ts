/*
 * Builds the errors for a setup without a usable connection or model, and recognizes them again by
 * their text alone. The check therefore depends on the constants that the throwing functions use,
 * and a reworded copy elsewhere would not be matched.
 */
import { providerDefinitions } from '#shared/models/providers';
import type { ProviderConnection } from '#shared/records/models';

export const NO_CONNECTIONS =
  'No AI connections configured. Create one from the LLM Providers dialog to continue.';
export const ALL_DISABLED =
  'All AI connections are disabled. Enable one in LLM Providers settings to continue.';
const NO_MODEL = 'has no enabled model available for this connection';

/**
 * `isMissingProviderConfigError` returns false for this error, since its text contains none of the
 * three constants.
 */
export const connectionGone = () =>
  new Error(
    'The selected AI provider connection is no longer available. Choose another model and try again.',
  );

/** Whether an error only means that no model is set up yet. */
export function isMissingProviderConfigError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { message } = error;
  // `noModelFor` puts a display name before NO_MODEL and advice after it, so only a substring can
  // match.
  return message === NO_CONNECTIONS || message === ALL_DISABLED || message.includes(NO_MODEL);
}

export function noModelFor({ providerKey, lastStatus, modelsCache }: ProviderConnection): Error {
  // After a failed test, a model list that is still cached leads to the advice to enable a model.
  const isUnknown = lastStatus === 'error' && !modelsCache;
  const advice = isUnknown
    ? ', because its last test has failed. Test the connection again in LLM Providers settings.'
    : '. Enable a model or set a provider default model in LLM Providers settings.';
  return new Error(`${providerDefinitions[providerKey].displayName} ${NO_MODEL}${advice}`);
}

/** The enabled connections in the writer's order. Throws when there are none. */
export function enabledConnections<Connection extends { enabled: boolean }>(
  connections: Connection[],
): [Connection, ...Connection[]] {
  if (connections.length === 0) throw new Error(NO_CONNECTIONS);
  // Taking the first element apart proves to the compiler that the result is not empty.
  const [first, ...others] = connections.filter(({ enabled }) => enabled);
  if (!first) throw new Error(ALL_DISABLED);
  return [first, ...others];
}
