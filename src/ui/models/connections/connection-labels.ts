import type {
  ModelCapabilities,
  ProviderConnection,
  ProviderKey,
  ProviderModel,
} from '#shared/records/models';

type Translate = (key: string, options?: Record<string, unknown>) => string;
/** The stored status, or "testing" while this page runs a test. */
export type ShownStatus = ProviderConnection['lastStatus'] | 'testing';

export const providerStatusLabel = (translate: Translate, status: ShownStatus) =>
  translate(`ai.providers.dialog.status.${status}`);

export const providerStatusChips = {
  connected: 'success',
  disconnected: 'default',
  error: 'error',
  testing: 'info',
} as const;

export const providerSummary = (translate: Translate, providerKey: ProviderKey) =>
  translate(`ai.providers.kinds.${providerKey}`);

/** The initials of the first two words: "LM Studio" becomes "LS". */
export const initialsOf = (name: string) =>
  name
    .split(/\s+/)
    .slice(0, 2)
    .map((word) => word.charAt(0).toUpperCase())
    .join('');

export function parseTimestamp(text?: string | null): number | null {
  const time = text ? Date.parse(text) : Number.NaN;
  return Number.isNaN(time) ? null : time;
}

/** Returns null when the text is not a date. */
export function formatTimestamp(locale: string, text?: string | null): string | null {
  const time = parseTimestamp(text);
  const format = new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short' });
  return time === null ? null : format.format(time);
}

export function formatModelOptionLabel({ id, name }: Pick<ProviderModel, 'id' | 'name'>): string {
  const trimmed = name.trim();
  return trimmed && trimmed !== id ? `${trimmed} (${id})` : id;
}

type Reasoning = ModelCapabilities['reasoning'];

/** Lists the options as in "medium/low/high". The default option comes first. */
export function describeReasoningOptions(reasoning: Reasoning): string | null {
  if (typeof reasoning !== 'object') return null;
  const { allowedOptions, defaultOption } = reasoning;
  return [...new Set([defaultOption, ...allowedOptions])].filter(Boolean).join('/');
}

export function reasoningCapabilityChipLabel(translate: Translate, reasoning: Reasoning): string | null {
  if (!reasoning) return null;
  if (reasoning === true) return translate('ai.providers.dialog.models.capabilities.reasoning');
  const options = describeReasoningOptions(reasoning);
  return translate('ai.providers.dialog.models.capabilities.reasoningState', { options });
}

/** Labels a capability as enabled, disabled or unknown. */
export function capabilityLabel(translate: Translate, state: boolean | undefined): string {
  const name = state === undefined ? 'unknown' : state ? 'enabled' : 'disabled';
  return translate(`ai.providers.dialog.modelTraits.values.${name}`);
}

export const reasoningStateText = (translate: Translate, reasoning: Reasoning) =>
  describeReasoningOptions(reasoning) ||
  capabilityLabel(translate, typeof reasoning === 'boolean' ? reasoning : undefined);
