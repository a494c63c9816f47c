import type { LabelColor } from '#shared/records/labels';
import type { PromptInput } from '#shared/records/prompts';

/** The settings of an input, by its type. Imported prompts may lack any of them. */

export interface PromptDropdownOption {
  id: string;
  label: string;
  color?: LabelColor | null;
}

export interface CustomContentSettings {
  /** Whether a custom text can be entered. */
  allowCustom?: boolean;
  /** Whether an option can be chosen. */
  allowDropdown?: boolean;
  options?: PromptDropdownOption[];
  placeholder?: string;
  /** A text, the id of an option, or several ids. */
  defaultValue?: string | string[] | null;
}

interface CheckboxInputSettings {
  defaultValue?: boolean | null;
}

/** The kinds of content that an input can accept, in the order of the menu. */
export const promptScopeKinds = [
  'full_novel',
  'act',
  'chapter',
  'scene',
  'note',
  'lore_entry',
  'label',
] as const;
export type PromptScopeKind = (typeof promptScopeKinds)[number];

/** The content that an input accepts of one kind. */
export interface ContentScope {
  enabled?: boolean;
  /** For `full_novel` only. */
  allowOutline?: boolean;
  allowFullText?: boolean;
  /** For acts, chapters and scenes. */
  treatAs?: 'full_text' | 'summary_outline';
  /** For `lore_entry` only. */
  allowedEntryTypes?: string[];
}

export interface ContentSelectionSettings extends Partial<Record<PromptScopeKind, ContentScope>> {
  /** The caption of the button that adds content. */
  displayName?: string;
}

type SettingsByType = {
  custom_content: CustomContentSettings;
  checkbox: CheckboxInputSettings;
  content_selection: ContentSelectionSettings;
};

export function settingsOf<Type extends PromptInput['type']>(
  type: Type,
  input: Pick<PromptInput, 'type' | 'settings'>,
): SettingsByType[Type] {
  const isUsable = input.type === type && typeof input.settings === 'object' && input.settings !== null;
  return isUsable ? (input.settings as SettingsByType[Type]) : {};
}

export function optionsOf(input: Pick<PromptInput, 'type' | 'settings'>): PromptDropdownOption[] {
  const { allowDropdown, options } = settingsOf('custom_content', input);
  return allowDropdown && Array.isArray(options) ? options : [];
}
