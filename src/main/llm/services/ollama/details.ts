import { toError } from '#shared/errors';
import { DEFAULT_REASONING_CAPABILITY } from '#shared/models/reasoning';
import type { ModelCapabilities, ReasoningCapability } from '#shared/records/models';
import { logger } from '../../../storage/logging';
import type { Access, ListedModel } from '../client';
import { askOllama } from './server';

const log = logger.child('OLLAMA_CONTEXT');

/** In milliseconds. */
const PATIENCE = 5000;

/** What Ollama knows of one model. */
interface Details {
  model_info?: Record<string, unknown>;
  capabilities?: unknown;
}

/** Null when the server does not tell. */
export async function fetchOllamaModelDetails(
  access: Access,
  modelId: string,
  signal = AbortSignal.timeout(PATIENCE),
): Promise<Details | null> {
  try {
    const answer = await askOllama(access, '/api/show', { body: { model: modelId }, signal });
    return (await answer.json()) as Details | null;
  } catch (error) {
    log.warn('Unable to read Ollama model details.', { modelId, error: toError(error).message });
    return null;
  }
}

/** Each family of models has its own name for it. */
export function contextLengthIn(details: Details | null): number | undefined {
  const lengths = Object.entries(details?.model_info ?? {}).filter(([key]) =>
    /^(?:context_length|num_ctx)$|\.context_length$/.test(key),
  );
  const isLength = (value: unknown): value is number => Number.isFinite(value) && Number(value) > 0;
  return lengths.map(([, value]) => value).find(isLength);
}

const ON_OR_OFF: ReasoningCapability = { allowedOptions: ['off', 'on'], defaultOption: 'on' };

export function describeOllamaModel(id: string, details: Details | null): ListedModel {
  const words = Array.isArray(details?.capabilities) ? details.capabilities : null;
  const reasoning = /(?:^|\/)gpt-oss(?=[:-]|$)/i.test(id) ? DEFAULT_REASONING_CAPABILITY : ON_OR_OFF;
  const capabilities: ModelCapabilities = {
    // A model without tools refuses every question that comes with some.
    ...(words && { tools: words.includes('tools') }),
    ...(words?.includes('vision') && { vision: true }),
    ...(words?.includes('thinking') && { reasoning }),
  };
  const maxContextLength = contextLengthIn(details);
  return {
    id,
    name: id,
    ...(Object.keys(capabilities).length > 0 && { capabilities }),
    ...(maxContextLength && { maxContextLength }),
  };
}
