/*
 * Settles the context length of a model from the cheapest source that knows it. The runtime length
 * in the model's summary wins over the maximum one, and zero counts as missing in both. Only an
 * Ollama connection with neither is asked over the network, and what it reports is stored before
 * it is returned.
 */
import type { TokenEstimate } from '#shared/records/chat';
import type { LlmProvidersModel } from './connections';
import type { RuntimeConfig } from './runtime-resolver';
import { contextLengthIn, fetchOllamaModelDetails } from './services/ollama/details';

type ContextLength = Pick<TokenEstimate, 'contextLength' | 'contextLengthSource'>;

/** The context length of a model. Ollama has to be asked for it, so its answer is stored with the connection. */
export async function resolveContextLength(
  runtime: Omit<RuntimeConfig, 'traits'>,
  connections: LlmProvidersModel,
): Promise<ContextLength> {
  const { connection, modelId, modelSummary } = runtime;
  const { runtimeContextLength, maxContextLength } = modelSummary ?? {};
  if (runtimeContextLength) return { contextLength: runtimeContextLength, contextLengthSource: 'runtime' };
  if (maxContextLength) return { contextLength: maxContextLength, contextLengthSource: 'max' };
  const reportedLength =
    connection.providerKey === 'ollama' && contextLengthIn(await fetchOllamaModelDetails(runtime, modelId));
  if (!reportedLength) return { contextLength: null, contextLengthSource: 'unknown' };
  // The result is ignored: null only means that the connection does not list the model, and the
  // length still holds for this call.
  connections.updateModelContextLength(connection.id, modelId, reportedLength);
  return { contextLength: reportedLength, contextLengthSource: 'max' };
}
