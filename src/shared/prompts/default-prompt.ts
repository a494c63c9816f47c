import type { Prompt, PromptType } from '../records/prompts';

type Stored = Pick<Prompt, 'id' | 'createdAt'>;
type Copy = Stored & Pick<Prompt, 'libraryPromptId'>;

/** The library prompt of each type that is used unless the writer chooses another one. */
export const DEFAULT_LIBRARY_PROMPTS = {
  scene_beat_completion: 'prompt_lib_general_prose_generation',
  dialogue_line: 'prompt_lib_dialogue_line_default',
  chat: 'prompt_lib_chat_system_default',
  character_chat: 'prompt_lib_chat_character_default',
} satisfies Partial<Record<PromptType, string>>;

export const oldestFirst = <Row extends Stored>(prompts: readonly Row[]): Row[] =>
  [...prompts].sort((one, other) => (one.createdAt + one.id < other.createdAt + other.id ? -1 : 1));

/** The writer's copy of a library prompt. Of several the oldest counts: the others are its backups or variants. */
export const findCopy = <Row extends Copy>(prompts: readonly Row[], libraryPromptId: string) =>
  oldestFirst(prompts).find((prompt) => prompt.libraryPromptId === libraryPromptId);

/**
 * The prompt that is used where the writer has chosen none: their copy of the library's, or else their oldest prompt of
 * that type. Neither changes when a prompt is renamed.
 */
export function findDefaultPrompt<Row extends Copy & Pick<Prompt, 'type'>>(
  prompts: readonly Row[],
  type: keyof typeof DEFAULT_LIBRARY_PROMPTS,
): Row | undefined {
  const ofType = prompts.filter((prompt) => prompt.type === type);
  return findCopy(ofType, DEFAULT_LIBRARY_PROMPTS[type]) ?? oldestFirst(ofType)[0];
}
