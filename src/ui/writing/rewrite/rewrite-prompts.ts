import type { Prompt } from '#shared/records/prompts';
import type { RewriteRequest } from '../../kit/window-events';

const DEFAULT_PROMPT = 'prompt_lib_rewrite';

export const defaultRewritePrompt = (prompts: readonly Prompt[]) =>
  prompts.find(({ libraryPromptId }) => libraryPromptId === DEFAULT_PROMPT) ?? prompts[0];

/** The names of the modes in the keys of texts. */
export const modeTexts: Record<RewriteRequest['mode'], string> = {
  make_longer: 'makeLonger',
  make_shorter: 'makeShorter',
  custom: 'custom',
  prompt: 'prompt',
};
