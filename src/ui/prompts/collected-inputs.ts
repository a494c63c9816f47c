import { extractIncludeReferences } from '#shared/prompts/includes';
import type { Prompt, PromptInput } from '#shared/records/prompts';
import { optionsOf, settingsOf } from './input-settings';

type Included = Pick<Prompt, 'id' | 'name' | 'type' | 'libraryPromptId' | 'messages' | 'inputs'>;

/** All that has to be entered for a prompt: its own inputs, then those of the components that it includes. */
export function collectPromptInputs(
  prompt: Included | null | undefined,
  prompts: readonly Included[] = [],
): PromptInput[] {
  const components = prompts.filter(({ type }) => type === 'component');
  const find = (name: string) =>
    components.findLast((component) => component.name === name) ??
    components.find(({ libraryPromptId }) => libraryPromptId === `prompt_lib_${name}`);
  const reached = new Set<Included>(prompt ? [prompt] : []);
  const inputs = new Map<string, PromptInput>();
  // A set that grows is walked to its new end.
  for (const { inputs: own = [], messages = [] } of reached) {
    for (const input of own) if (!inputs.has(input.id)) inputs.set(input.id, input);
    for (const name of messages.flatMap(({ content }) => extractIncludeReferences(content))) {
      const component = find(name);
      if (component && component.id !== prompt?.id) reached.add(component);
    }
  }
  return [...inputs.values()];
}

function defaultValue(input: PromptInput): unknown {
  switch (input.type) {
    case 'content_selection':
      return [];
    case 'checkbox':
      return false;
    case 'custom_content':
      return optionsOf(input)[0]?.id ?? (settingsOf('custom_content', input).allowCustom ? '' : null);
  }
}

/** What a request says where nobody was asked. Empty values get the inputs' own defaults in the program. */
export const defaultPromptInputValues = (...of: Parameters<typeof collectPromptInputs>) =>
  Object.fromEntries(collectPromptInputs(...of).map((input) => [input.id, defaultValue(input)]));
