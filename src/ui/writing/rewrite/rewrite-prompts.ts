import type { Prompt } from '#shared/records/prompts';
import { useWholeList } from '../../kit/records/whole-list';
import type { RewriteRequest } from '../../kit/window-events';

const DEFAULT_PROMPT = 'prompt_lib_rewrite';

/** The prompts for rewriting; undefined while they are loading. */
export const useRewritePrompts = () =>
  useWholeList('prompts', { sort: { field: 'name', order: 'ASC' } }).data?.filter(
    ({ type }) => type === 'text_enhancement',
  );

export const defaultRewritePrompt = (prompts: readonly Prompt[]) =>
  prompts.find(({ libraryPromptId }) => libraryPromptId === DEFAULT_PROMPT) ?? prompts[0];

/** The names of the modes in the keys of texts. */
export const modeTexts: Record<RewriteRequest['mode'], string> = {
  make_longer: 'makeLonger',
  make_shorter: 'makeShorter',
  custom: 'custom',
  prompt: 'prompt',
};
