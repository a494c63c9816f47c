import { findCopy, oldestFirst } from '#shared/prompts/default-prompt';
import type { Prompt } from '#shared/records/prompts';
import type { RewriteRequest } from '../../kit/window-events';

/** The library prompt that follows any instruction. */
const REWRITE = 'prompt_lib_rewrite';

/** The library prompts that can do what a mode asks for, the preferred one first. */
const SUITABLE_PROMPTS: Record<RewriteRequest['mode'], string[]> = {
  make_longer: [REWRITE, 'prompt_lib_rewrite_expand'],
  make_shorter: [REWRITE, 'prompt_lib_rewrite_shorten'],
  custom: [REWRITE],
  prompt: [REWRITE],
};

/**
 * The prompt for a rewriting unless the writer chooses another one. The other prompts of the library do only one thing,
 * such as correcting the passage, whatever the instruction says. So there is none if only those are left.
 */
export function defaultRewritePrompt(prompts: readonly Prompt[], mode: RewriteRequest['mode']) {
  const [copy] = SUITABLE_PROMPTS[mode].flatMap((id) => findCopy(prompts, id) ?? []);
  return copy ?? oldestFirst(prompts).find(({ libraryPromptId }) => !libraryPromptId);
}

/** The names of the modes in the keys of texts. */
export const modeTexts: Record<RewriteRequest['mode'], string> = {
  make_longer: 'makeLonger',
  make_shorter: 'makeShorter',
  custom: 'custom',
  prompt: 'prompt',
};
