import type { LabelColor } from '#shared/records/labels';
import type { PromptInput } from '#shared/records/prompts';

/** What an input keeps in its `settings`, by its type. Prompts come from other writers too: any of it may be absent. */

export interface PromptDropdownOption {
  id: string;
  label: string;
  color?: LabelColor | null;
}

export interface CustomContentSettings {
  /** Any text may be entered. */
  allowCustom?: boolean;
  /** One of the options may be chosen. */
  allowDropdown?: boolean;
  options?: PromptDropdownOption[];
  placeholder?: string;
  /** A text, the id of an option, or several of these. */
  defaultValue?: string | string[] | null;
}

export interface CheckboxInputSettings {
  defaultValue?: boolean | null;
}

/** The kinds of content that can be handed to a prompt, in the order in which they are offered. */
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

/** What an input takes of one kind. */
export interface ContentScope {
  enabled?: boolean;
  /** Of the whole novel. */
  allowOutline?: boolean;
  allowFullText?: boolean;
  /** How an act, a chapter or a scene is told. */
  treatAs?: 'full_text' | 'summary_outline';
  /** Of the lore. */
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
