import { oldestFirst } from '#shared/prompts/default-prompt';
import { findByReference, findIncluded } from '#shared/prompts/includes';
import type { Prompt, PromptInput } from '#shared/records/prompts';
import { optionsOf, settingsOf } from './input-settings';

type PromptWithInputs = Pick<
  Prompt,
  'id' | 'name' | 'type' | 'libraryPromptId' | 'createdAt' | 'messages' | 'inputs'
>;

/** The inputs of a prompt, followed by those of all components that it includes. */
export function collectPromptInputs(
  prompt: PromptWithInputs | null | undefined,
  prompts: readonly PromptWithInputs[] = [],
): PromptInput[] {
  // The program includes the oldest of several components that an include could mean.
  const components = oldestFirst(prompts.filter(({ type }) => type === 'component'));
  const included = findIncluded(prompt, (reference) => findByReference(components, reference));
  const inputs = new Map<string, PromptInput>();
  for (const part of [prompt, ...included.values()])
    for (const input of part?.inputs ?? []) if (!inputs.has(input.id)) inputs.set(input.id, input);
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
