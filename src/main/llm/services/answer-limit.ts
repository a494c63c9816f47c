import type { Run } from './client';

/** In tokens. */
export const ROOM_FOR_THOUGHTS = 8192;

/** Thoughts count as part of the answer: what was asked for is left for the answer itself. */
export function limitOf({ opts, runtime: { traits } }: Run): number | undefined {
  const { maxTokens, reasoningEffort: effort } = opts;
  const { supportsReasoningEffort, reasoningWrapper = 'none' } = traits;
  const thinks = effort ? effort !== 'off' : supportsReasoningEffort || reasoningWrapper !== 'none';
  return maxTokens && maxTokens + (thinks ? ROOM_FOR_THOUGHTS : 0);
}
