import { isSameValue } from '../../kit/records/same-value';
import { useAutosave } from '../../kit/saving/autosave';
import type { PromptInputValues } from '../../prompts/choices/input-values';

const nothing: PromptInputValues = {};

/**
 * The values that the writer enters for the prompt. They are saved after a pause, so that typing in a field does not
 * change the scene with every key.
 */
export function useBeatInputs(
  beat: string,
  kept: PromptInputValues | null,
  keep: (values: PromptInputValues) => void,
) {
  const { value, change, saveNow, discard } = useAutosave({
    statusKey: `${beat}:inputs`,
    stored: kept ?? nothing,
    delay: 1000,
    isSame: isSameValue,
    save: async (values) => keep(values),
  });
  return {
    values: value,
    change: (inputId: string, entered: unknown) => change((values) => ({ ...values, [inputId]: entered })),
    keepNow: saveNow,
    forget: discard,
  };
}
