import type { ModelCapabilities, ModelTraits, ReasoningCapability, ReasoningEffort } from '../records/models';

/** The efforts of a reasoning model that does not list any. */
export const DEFAULT_REASONING_CAPABILITY: ReasoningCapability = {
  allowedOptions: ['low', 'medium', 'high'],
  defaultOption: 'medium',
};

interface Model {
  capabilities?: ModelCapabilities | null;
  traits?: ModelTraits | null;
}

/** The efforts that a model offers; null when there is no choice. */
export function resolveReasoningOptions({ capabilities, traits }: Model): ReasoningCapability | null {
  if (traits?.supportsReasoningEffort === false) return null;
  const reasoning = capabilities?.reasoning;
  if (typeof reasoning === 'object') return reasoning;
  return traits?.supportsReasoningEffort ? DEFAULT_REASONING_CAPABILITY : null;
}

/** The effort for a request: the requested one if the model offers it, or its default. */
export function chooseReasoningEffort(
  capability: ReasoningCapability | null | undefined,
  requested: ReasoningEffort | null | undefined,
): ReasoningEffort | null {
  const { allowedOptions = [], defaultOption } = capability ?? {};
  const preferred = [requested, defaultOption, allowedOptions[0]];
  return preferred.find((effort) => effort && allowedOptions.includes(effort)) ?? null;
}
