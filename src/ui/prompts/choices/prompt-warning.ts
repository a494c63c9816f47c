import type { PromptWarningsMode } from '../../kit/frame/UIStateProvider';

export type PromptWarning = 'moderated_nsfw' | 'moderated' | 'nsfw';

interface Choice {
  /** The provider of the selected model, if it moderates content. */
  moderatedProviderLabel?: string | null;
  isPromptNsfw: boolean;
}

/** The warning for this combination of prompt and provider, as far as the writer wants to be warned. */
export function resolvePromptWarning(
  mode: PromptWarningsMode,
  { moderatedProviderLabel, isPromptNsfw }: Choice,
): PromptWarning | null {
  const isModerated = !['none', 'nsfw'].includes(mode) && Boolean(moderatedProviderLabel?.trim());
  const isNsfw = !['none', 'moderated'].includes(mode) && isPromptNsfw;
  if (isModerated) return isNsfw ? 'moderated_nsfw' : 'moderated';
  return isNsfw ? 'nsfw' : null;
}
