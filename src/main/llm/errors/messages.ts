/*
 * Turns whatever was thrown into the one error type that is shown to the writer. The error is
 * normalised, sorted into a kind and given a sentence for that kind, to which the service's own
 * words are added. Secrets are removed last, from the joined text.
 */
import { type LlmErrorKind, type LlmErrorOrigin, LlmUserFacingError } from '#shared/errors';
import { providerDefinitions } from '#shared/models/providers';
import type { ProviderKey } from '#shared/records/models';
import type { ConnectionSecrets } from '../connecting/secrets';
import { classifyProviderError } from './kinds';
import { extractLmStudioLoadFailure } from './lm-studio';
import { redactSecrets, SelfExplanatoryError, ServiceError, toServiceError } from './service-error';
import { walk } from './texts';

/** An error with the connection and model where it happened. */
export interface Failure extends LlmErrorOrigin {
  error: unknown;
  providerKey: ProviderKey;
  /** Secrets that must not appear in the message. */
  secrets?: ConnectionSecrets;
}

/** Converts an error to a message for the writer, with the service's own message added. */
export function toUserFacingError({ error: thrown, secrets = {}, ...origin }: Failure): LlmUserFacingError {
  // An error that was already converted keeps its first message and origin; the arguments of this
  // call are ignored.
  if (thrown instanceof LlmUserFacingError) return thrown;
  const error = toServiceError(thrown);
  const kind = classifyProviderError(error);
  const providerLabel = providerDefinitions[origin.providerKey].displayName;
  const sentence = buildUserFacingErrorMessage(kind, { ...origin, providerLabel, error });
  // The libraries wrap errors of their requests in errors of their own.
  const fault = [...walk(error)].find((value) => value instanceof ServiceError);
  // The sentence for a failed load in LM Studio can already be the service's own reason, which
  // would otherwise appear twice.
  const details = fault && !sentence.includes(fault.message) ? [fault.message] : [];
  const sentences = fault instanceof SelfExplanatoryError ? details : [sentence, ...details];
  // Redaction comes after joining because the sentence can also quote outside text, such as the
  // endpoint or LM Studio's reason.
  const message = redactSecrets(sentences.join(' '), secrets);
  // The secrets were split off from the origin in the parameter list, so the error does not carry
  // them along.
  return new LlmUserFacingError(message, kind, { ...origin, providerLabel });
}

/**
 * A missing or blank id gives "the model" instead of empty quotes.
 */
const describeModel = (modelId?: string) => (modelId?.trim() ? `"${modelId}"` : 'the model');

/**
 * Providers without an entry get the general advice to check the connection.
 */
const START_ADVICE: { [Key in ProviderKey]?: string } = {
  ollama: 'Start Ollama or check the endpoint in LLM Providers.',
  lmstudio: 'Start the local server or check the endpoint in LLM Providers.',
};

function buildUserFacingErrorMessage(
  kind: LlmErrorKind,
  { error, providerKey, providerLabel: service, modelId, endpoint }: Failure,
): string {
  const model = describeModel(modelId);
  // There is no default case, so a new kind needs its own sentence here.
  switch (kind) {
    case 'provider_unreachable': {
      const atEndpoint = endpoint ? ` at ${endpoint}` : '';
      const advice = START_ADVICE[providerKey] ?? 'Check the connection and try again.';
      return `${service} is not reachable${atEndpoint}. ${advice}`;
    }
    case 'model_missing':
      return `The selected model is no longer available on ${service}. Pick another model or reload it in the provider.`;
    case 'model_load_failed':
      // The general sentence also serves LM Studio when no reason can be extracted from the error.
      return (
        (providerKey === 'lmstudio' && extractLmStudioLoadFailure(error)) ||
        `${service} could not load ${model}. This usually means the model was removed, crashed, or the machine ran out of memory.`
      );
    case 'timeout':
      return `${service} did not respond in time while using ${model}. Retry the request or check the provider.`;
    case 'unknown':
      return `AI generation failed on ${service}. Check the provider and try again.`;
  }
}
