/** The context with which Ollama and LM Studio load a model, unless another one is requested. */
const DEFAULT_CONTEXT = 4096;
const ANSWER_TOKENS = 2048;

/** An upper estimate of tokens in any script, since a token seldom has fewer than three bytes. */
export const estimateTokens = (request: object) => Math.ceil(Buffer.byteLength(JSON.stringify(request)) / 3);

/** The context to request; undefined when the default is enough. */
export function contextFor(
  request: object,
  maxTokens = ANSWER_TOKENS,
  modelLength = Number.POSITIVE_INFINITY,
) {
  const needed = estimateTokens(request) + Math.max(maxTokens, ANSWER_TOKENS);
  if (needed <= DEFAULT_CONTEXT) return undefined;
  // A power of two, so that a growing conversation seldom makes Ollama load the model again.
  return Math.min(2 ** Math.ceil(Math.log2(needed)), modelLength);
}
