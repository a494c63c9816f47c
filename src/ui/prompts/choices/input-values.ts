import { withoutDeletedOptions } from '#shared/prompts/deleted-options';
import type { PromptInput } from '#shared/records/prompts';
import { optionsOf, settingsOf } from '../input-settings';

/** A part of the story that the writer sends to the model. */
export interface ContentSelectionItem {
  type:
    | 'full_novel_text'
    | 'full_novel_outline'
    | 'act'
    | 'chapter'
    | 'scene'
    | 'lore_entry'
    | 'lore_type'
    | 'lore_detail'
    | 'lore_tag';
  id: string;
}

/** The entered values by the id of their input. */
export type PromptInputValues = Record<string, unknown>;

type ValuedInput = Pick<PromptInput, 'id' | 'name' | 'type' | 'settings'>;

const isEmpty = (value: unknown) =>
  value === undefined ||
  value === null ||
  (Array.isArray(value) && value.length === 0) ||
  (typeof value === 'string' && !value.trim());

/** Returns the entered value, or else the default of the input. */
export function resolvePromptInputValue(input: ValuedInput, values: PromptInputValues): unknown {
  const value = withoutDeletedOptions(values[input.id], optionsOf(input));
  if (!isEmpty(value)) return value;
  if (input.type === 'checkbox') return settingsOf('checkbox', input).defaultValue === true;
  if (input.type !== 'custom_content') return value;
  const { defaultValue } = settingsOf('custom_content', input);
  return isEmpty(defaultValue) ? value : defaultValue;
}

/** Summarizes a value in one line. Undefined when it is empty. */
export function summarizePromptInputValue(input: ValuedInput, value: unknown): string | undefined {
  if (!value) return undefined;
  switch (input.type) {
    case 'custom_content': {
      const { allowDropdown, options } = settingsOf('custom_content', input);
      if (allowDropdown && Array.isArray(options))
        return options.find(({ id }) => id === value)?.label || undefined;
      return typeof value === 'string' && value.trim() ? value : undefined;
    }
    case 'content_selection':
      return Array.isArray(value) && value.length > 0 ? `${value.length} item(s)` : undefined;
    case 'checkbox':
      return value === true ? input.name : undefined;
  }
}

/** Returns the value as a text, or an empty text when the value is an option. */
export function freeTextOf(input: ValuedInput, value: unknown): string {
  return typeof value === 'string' && !optionsOf(input).some(({ id }) => id === value) ? value : '';
}

export const contentItemsOf = (value: unknown): ContentSelectionItem[] => (Array.isArray(value) ? value : []);

export const isSameItem = (one: ContentSelectionItem, other: ContentSelectionItem) =>
  one.type === other.type && one.id === other.id;

export const sortByPosition = <Input extends Pick<PromptInput, 'position'>>(inputs: Input[]) =>
  inputs.toSorted((a, b) => a.position - b.position);
