import type { Run } from './client';

/** In tokens. */
export const ROOM_FOR_THOUGHTS = 8192;
/** The writer's own machine takes its time for each of them, and the next question waits. */
const ROOM_AT_HOME = 1024;

/** Thoughts count as part of the answer: what was asked for is left for the answer itself. */
export function limitOf({ opts, runtime: { traits, connection } }: Run): number | undefined {
  const { maxTokens, reasoningEffort: effort } = opts;
  const { supportsReasoningEffort, reasoningWrapper = 'none' } = traits;
  const thinks = effort ? effort !== 'off' : supportsReasoningEffort || reasoningWrapper !== 'none';
  if (!maxTokens || !thinks) return maxTokens;
  const isAtHome = connection.providerKey === 'ollama' || connection.providerKey === 'lmstudio';
  return maxTokens + (isAtHome ? ROOM_AT_HOME : ROOM_FOR_THOUGHTS);
}
