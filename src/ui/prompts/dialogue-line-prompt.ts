import type { DialogueLineSettings } from '#shared/records/preferences';
import type { Prompt } from '#shared/records/prompts';

const libraryPromptId = 'prompt_lib_dialogue_line_default';

/** The prompt that writes a line of dialogue: the novel's own choice, the library's, or the first there is. */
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
