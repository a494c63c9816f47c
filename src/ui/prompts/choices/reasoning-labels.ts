/*
 * Maps a reasoning effort to its translated label; the `Record` type makes the compiler demand a
 * text key for every effort that is added.
 */
import type { ReasoningEffort } from '#shared/records/models';

const keys: Record<ReasoningEffort, string> = {
  off: 'prompts.tweakerDialog.reasoningOff',
  on: 'prompts.tweakerDialog.reasoningOn',
  low: 'prompts.tweakerDialog.reasoningEffortLow',
  medium: 'prompts.tweakerDialog.reasoningEffortMedium',
  high: 'prompts.tweakerDialog.reasoningEffortHigh',
};

export const reasoningEffortLabel = (translate: (key: string) => string, effort: ReasoningEffort) =>
  translate(keys[effort]);
