import type { PromptSelectorProps } from './PromptSelector';

/** The texts of the selector for the current choices. */
export function selectorTexts(translate: (key: string) => string, choices: PromptSelectorProps) {
  const { prompts, isLoading, selectedPromptId, selectedModelLabel, modelSourceLabel } = choices;
  const providerDefault = translate('prompts.selector.providerDefault');
  const selectedPrompt = prompts.find(({ id }) => id === selectedPromptId);
  const defaultModel =
    choices.providerDefaultLabel ?? (choices.modelOptions.length > 0 ? providerDefault : undefined);
  return {
    selectedPrompt,
    promptTitle: selectedPrompt?.name ?? translate('prompts.selector.selectPrompt'),
    /** The line under the name of the prompt. */
    modelLine: isLoading ? undefined : modelSourceLabel || selectedModelLabel || defaultModel,
    /** The name of the model, for selectors that show only the model. */
    model: selectedModelLabel || defaultModel || providerDefault,
  };
}

export type SelectorTexts = ReturnType<typeof selectorTexts>;
