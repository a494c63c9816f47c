import { extractIncludeReferences } from '#shared/prompts/includes';
import type { Prompt, PromptInput } from '#shared/records/prompts';
import { optionsOf, settingsOf } from './input-settings';

type PromptWithInputs = Pick<Prompt, 'id' | 'name' | 'type' | 'libraryPromptId' | 'messages' | 'inputs'>;

/** The inputs of a prompt, followed by those of all components that it includes. */
export function collectPromptInputs(
  prompt: PromptWithInputs | null | undefined,
  prompts: readonly PromptWithInputs[] = [],
): PromptInput[] {
  const components = prompts.filter(({ type }) => type === 'component');
  const find = (name: string) =>
    components.findLast((component) => component.name === name) ??
    components.find(({ libraryPromptId }) => libraryPromptId === `prompt_lib_${name}`);
  const visited = new Set<PromptWithInputs>(prompt ? [prompt] : []);
  const inputs = new Map<string, PromptInput>();
  // The loop also visits the components that it adds to the set.
  for (const { inputs: ownInputs = [], messages = [] } of visited) {
    for (const input of ownInputs) if (!inputs.has(input.id)) inputs.set(input.id, input);
    for (const name of messages.flatMap(({ content }) => extractIncludeReferences(content))) {
      const component = find(name);
      // A component may include itself, and the list may contain an older version of it.
      if (component && component.id !== prompt?.id) visited.add(component);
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

/** Values for a request that does not ask the writer. The program replaces empty ones by the defaults of the inputs. */
export const defaultPromptInputValues = (...of: Parameters<typeof collectPromptInputs>) =>
  Object.fromEntries(collectPromptInputs(...of).map((input) => [input.id, defaultValue(input)]));
