import { findDefaultPrompt } from '#shared/prompts/default-prompt';
import type { DialogueLineSettings } from '#shared/records/preferences';
import type { Prompt } from '#shared/records/prompts';

/** The prompt for a line of dialogue: the novel's own choice, or else the default one. */
export const resolveDialogueLinePrompt = (settings: DialogueLineSettings, prompts: readonly Prompt[]) =>
  prompts.find(({ id }) => id === settings.promptId) ?? findDefaultPrompt(prompts, 'dialogue_line');
