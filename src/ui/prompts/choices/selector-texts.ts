import type { PromptSelectorProps } from './PromptSelector';

type Choices = Pick<
  PromptSelectorProps,
  | 'prompts'
  | 'isLoading'
  | 'selectedPromptId'
  | 'selectedModelLabel'
  | 'modelSourceLabel'
  | 'providerDefaultLabel'
  | 'modelOptions'
>;

/** What the selector says about the choices of its caller. */
export function selectorTexts(translate: (key: string) => string, choices: Choices) {
  const { prompts, isLoading, selectedPromptId, selectedModelLabel, modelSourceLabel } = choices;
  const providerDefault = translate('prompts.selector.providerDefault');
  const selectedPrompt = prompts.find(({ id }) => id === selectedPromptId);
  const defaultModel =
    choices.providerDefaultLabel ?? (choices.modelOptions.length > 0 ? providerDefault : undefined);
  return {
    selectedPrompt,
    promptTitle: selectedPrompt?.name ?? translate('prompts.selector.selectPrompt'),
    /** Under the prompt's title. */
    modelLine: isLoading ? undefined : modelSourceLabel || selectedModelLabel || defaultModel,
    /** Where the model alone is shown. */
    model: selectedModelLabel || defaultModel || providerDefault,
  };
}

export type SelectorTexts = ReturnType<typeof selectorTexts>;
