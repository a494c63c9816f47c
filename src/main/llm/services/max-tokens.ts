import type { Run } from './client';

/** Tokens that are added to the answer's limit for reasoning. */
export const REASONING_TOKENS = 8192;
/** The same for local models, which are slow: every token delays the next request. */
const LOCAL_REASONING_TOKENS = 1024;

/** The token limit of a request. Services count reasoning as part of the answer, so it gets tokens of its own. */
export function maxTokensOf({ opts, runtime: { traits, connection } }: Run): number | undefined {
  const { maxTokens, reasoningEffort: effort } = opts;
  const { supportsReasoningEffort, reasoningWrapper = 'none', extra } = traits;
  const isKnownToThink = supportsReasoningEffort || reasoningWrapper !== 'none' || extra?.reasonsApart;
  const thinks = effort ? effort !== 'off' : isKnownToThink;
  if (!maxTokens || !thinks) return maxTokens;
  const isLocal = connection.providerKey === 'ollama' || connection.providerKey === 'lmstudio';
  return maxTokens + (isLocal ? LOCAL_REASONING_TOKENS : REASONING_TOKENS);
}
