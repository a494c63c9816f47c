import type { PromptWarningsMode } from '../../kit/UIStateProvider';

export type PromptWarning = 'moderated_nsfw' | 'moderated' | 'nsfw';

interface Choice {
  /** The provider of the chosen model, when it restricts what may be written. */
  moderatedProviderLabel?: string | null;
  isPromptNsfw: boolean;
}

/** What the writer should know before sending this prompt to this provider. */
export function resolvePromptWarning(
  mode: PromptWarningsMode,
  { moderatedProviderLabel, isPromptNsfw }: Choice,
): PromptWarning | null {
  const isModerated = Boolean(moderatedProviderLabel?.trim());
  switch (mode) {
    case 'none':
      return null;
    case 'moderated':
      return isModerated ? 'moderated' : null;
    case 'nsfw':
      return isPromptNsfw ? 'nsfw' : null;
    default:
      if (isModerated) return isPromptNsfw ? 'moderated_nsfw' : 'moderated';
      return isPromptNsfw ? 'nsfw' : null;
  }
}
