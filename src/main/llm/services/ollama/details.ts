import { toError } from '#shared/errors';
import { DEFAULT_REASONING_CAPABILITY } from '#shared/models/reasoning';
import type { ModelCapabilities, ReasoningCapability } from '#shared/records/models';
import { logger } from '../../../storage/logging';
import type { Access, ListedModel } from '../client';
import { requestOllama } from './server';

const log = logger.child('OLLAMA_CONTEXT');

const DETAILS_TIMEOUT_MS = 5000;

/** Ollama's description of a model. */
interface Details {
  model_info?: Record<string, unknown>;
  capabilities?: unknown;
}

/** Null when the server does not answer. */
export async function fetchOllamaModelDetails(
  access: Access,
  modelId: string,
  signal = AbortSignal.timeout(DETAILS_TIMEOUT_MS),
): Promise<Details | null> {
  try {
    const answer = await requestOllama(access, '/api/show', { body: { model: modelId }, signal });
    return (await answer.json()) as Details | null;
  } catch (error) {
    log.warn('Unable to read Ollama model details.', { modelId, error: toError(error).message });
    return null;
  }
}

/** The context length. Its key differs between families of models. */
export function contextLengthIn(details: Details | null): number | undefined {
  const lengths = Object.entries(details?.model_info ?? {}).filter(([key]) =>
    /^(?:context_length|num_ctx)$|\.context_length$/.test(key),
  );
  const isLength = (value: unknown): value is number => Number.isFinite(value) && Number(value) > 0;
  return lengths.map(([, value]) => value).find(isLength);
}

const ON_OR_OFF: ReasoningCapability = { allowedOptions: ['off', 'on'], defaultOption: 'on' };

export function describeOllamaModel(id: string, details: Details | null): ListedModel {
  // Older versions of the server do not report the capabilities.
  const reported = Array.isArray(details?.capabilities) ? details.capabilities : null;
  // This family takes an effort. All others can only be told to reason or not.
  const reasoning = /(?:^|\/)gpt-oss(?=[:-]|$)/i.test(id) ? DEFAULT_REASONING_CAPABILITY : ON_OR_OFF;
  const capabilities: ModelCapabilities = {
    // A missing ability is false: an update may have taken it away, and the model refuses each request for it.
    ...(reported && {
      tools: reported.includes('tools'),
      vision: reported.includes('vision'),
      reasoning: reported.includes('thinking') && reasoning,
    }),
  };
  const maxContextLength = contextLengthIn(details);
  return {
    id,
    name: id,
    ...(Object.keys(capabilities).length > 0 && { capabilities }),
    ...(maxContextLength && { maxContextLength }),
  };
}
