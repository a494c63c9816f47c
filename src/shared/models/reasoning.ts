import type { ModelCapabilities, ModelTraits, ReasoningCapability, ReasoningEffort } from '../records/models';

/** Of a model that can reason and does not say how much. */
export const DEFAULT_REASONING_CAPABILITY: ReasoningCapability = {
  allowedOptions: ['low', 'medium', 'high'],
  defaultOption: 'medium',
};

interface Model {
  capabilities?: ModelCapabilities | null;
  traits?: ModelTraits | null;
}

/** The efforts that a model offers, or null when there is nothing to choose. */
export function resolveReasoningOptions({ capabilities, traits }: Model): ReasoningCapability | null {
  if (traits?.supportsReasoningEffort === false) return null;
  const reasoning = capabilities?.reasoning;
  if (typeof reasoning === 'object') return reasoning;
  return traits?.supportsReasoningEffort ? DEFAULT_REASONING_CAPABILITY : null;
}

/** What a model is asked for when the writer wishes `requested`. */
export function chooseReasoningEffort(
  capability: ReasoningCapability | null | undefined,
  requested: ReasoningEffort | null | undefined,
): ReasoningEffort | null {
  const { allowedOptions = [], defaultOption } = capability ?? {};
  const wishes = [requested, defaultOption, allowedOptions[0]];
  return wishes.find((effort) => effort && allowedOptions.includes(effort)) ?? null;
}
