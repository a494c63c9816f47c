import type { PromptInput } from '#shared/records/prompts';
import { type CustomContentSettings, settingsOf } from '../input-settings';

type DefaultValue = CustomContentSettings['defaultValue'];

/** The default value, limited to what the settings allow. Null when nothing is left. */
export function allowedDefault(
  { allowCustom, allowDropdown, options = [], defaultValue }: CustomContentSettings,
  allowMultiple: boolean,
): DefaultValue {
  if (!allowCustom && !allowDropdown) return null;
  const isOption = (text: string) => Boolean(allowDropdown) && options.some(({ id }) => id === text);
  if (Array.isArray(defaultValue)) {
    const chosen = defaultValue.filter(isOption);
    if (!chosen.length) return null;
    return allowMultiple ? chosen : chosen[0];
  }
  if (typeof defaultValue !== 'string' || !defaultValue.trim()) return null;
  if (isOption(defaultValue.trim())) return allowMultiple ? [defaultValue.trim()] : defaultValue.trim();
  return allowCustom ? defaultValue : null;
}

/**
 * Limits the default value after a change of the settings or the type. Without this, a checkbox that was a text before
 * would count as ticked, because its old default text is not empty.
 */
export function withAllowedDefault(input: PromptInput): PromptInput {
  if (input.type === 'content_selection') return input;
  const settings: { defaultValue?: unknown } = settingsOf(input.type, input);
  const defaultValue =
    input.type === 'checkbox'
      ? settings.defaultValue === true || null
      : allowedDefault(settingsOf('custom_content', input), input.allowMultiple);
  const isSame = JSON.stringify(defaultValue ?? null) === JSON.stringify(settings.defaultValue ?? null);
  return isSame ? input : { ...input, settings: { ...settings, defaultValue } };
}
