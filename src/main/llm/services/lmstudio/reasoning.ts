/*
 * Asks an LM Studio server which reasoning efforts its models accept, and returns them by model
 * key. The response is checked against the `Listing` schema before `capabilityOf` turns each model
 * into one map entry or none. A failure on the way is logged and gives an empty map, so callers
 * need no error handling of their own.
 */
import { z } from 'zod';
import { toError } from '#shared/errors';
import { type ReasoningCapability, ReasoningEffort } from '#shared/records/models';
import { logger } from '../../../storage/logging';
import type { Access } from '../client';
import { requestLmStudio } from './http-request';

const log = logger.child('LLM_PROVIDERS_MODEL');

const Reasoning = z.object({
  allowed_options: z.array(ReasoningEffort).optional(),
  default: ReasoningEffort.optional(),
});
const Listing = z.object({
  models: z.array(
    z.object({ key: z.string(), capabilities: z.object({ reasoning: Reasoning.optional() }).optional() }),
  ),
});

/** The reasoning efforts of each model. Only the HTTP API lists them; the result is empty when it fails. */
export async function readReasoningCapabilities(
  access: Access,
  signal: AbortSignal,
): Promise<Map<string, ReasoningCapability>> {
  try {
    const answer = await requestLmStudio(access, '/api/v1/models', {
      headers: { Accept: 'application/json' },
      signal,
    });
    // Thrown inside the `try`, so a bad status ends in the same warning and empty map as a broken
    // connection, an abort or a response of another shape.
    if (!answer.ok) throw new Error(`LM Studio models endpoint returned HTTP ${answer.status}.`);
    const { models } = Listing.parse(await answer.json());
    return new Map(models.flatMap(({ key, capabilities }) => capabilityOf(key, capabilities?.reasoning)));
  } catch (error) {
    log.warn('Unable to read LM Studio reasoning metadata.', { error: toError(error).message });
    return new Map();
  }
}

function capabilityOf(key: string, reasoning?: z.infer<typeof Reasoning>): [string, ReasoningCapability][] {
  // The set removes duplicates, and is empty when the options are missing. Such a model gets no
  // entry at all.
  const allowedOptions = [...new Set(reasoning?.allowed_options)];
  if (allowedOptions.length === 0) return [];
  // A default counts only if it is among the allowed options: with `low` and `high` allowed, a
  // default of `medium` is left out.
  const defaultOption = allowedOptions.find((option) => option === reasoning?.default);
  return [[key, { allowedOptions, ...(defaultOption && { defaultOption }) }]];
}
