import type { Prompt } from '#shared/records/prompts';
import { useWholeList } from '../../kit/whole-list';
import type { RewriteRequest } from '../../kit/window-events';

const usualPrompt = 'prompt_lib_rewrite';

/** What the writer can rewrite with; `all` holds the components too. Null until it is known. */
export function useRewritePrompts() {
  const { data: all = null } = useWholeList('prompts', { sort: { field: 'name', order: 'ASC' } });
  return { all, prompts: all?.filter(({ type }) => type === 'text_enhancement') ?? null };
}

/** For whoever has not chosen one. */
export const usualRewritePrompt = (prompts: readonly Prompt[]) =>
  prompts.find(({ libraryPromptId }) => libraryPromptId === usualPrompt) ?? prompts[0];

/** By the mode, the names under which its texts stand. */
export const modeTexts: Record<RewriteRequest['mode'], string> = {
  make_longer: 'makeLonger',
  make_shorter: 'makeShorter',
  custom: 'custom',
  prompt: 'prompt',
};
