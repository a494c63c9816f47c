import type { DialogueLineSettings } from '#shared/records/preferences';
import type { Prompt } from '#shared/records/prompts';

const libraryPromptId = 'prompt_lib_dialogue_line_default';

/** The prompt for a line of dialogue: the novel's own choice, or the library's, or else the first one. */
export function resolveDialogueLinePrompt<Row extends Pick<Prompt, 'id' | 'type' | 'libraryPromptId'>>(
  settings: DialogueLineSettings,
  prompts: readonly Row[],
): Row | undefined {
  const lines = prompts.filter(({ type }) => type === 'dialogue_line');
  return (
    lines.find(({ id }) => id === settings.promptId) ??
    lines.find((prompt) => prompt.libraryPromptId === libraryPromptId) ??
    lines[0]
  );
}
