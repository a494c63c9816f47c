import type { PromptInput } from '#shared/records/prompts';
import { type CustomContentSettings, settingsOf } from '../input-settings';

type DefaultValue = CustomContentSettings['defaultValue'];

/** The default as the input's own settings allow it; null when nothing of it is left. */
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

/** The input after a change, its default following what it now allows. */
export function withAllowedDefault(input: PromptInput): PromptInput {
  if (input.type !== 'custom_content') return input;
  const settings = settingsOf('custom_content', input);
  const defaultValue = allowedDefault(settings, input.allowMultiple);
  const isSame = JSON.stringify(defaultValue ?? null) === JSON.stringify(settings.defaultValue ?? null);
  return isSame ? input : { ...input, settings: { ...settings, defaultValue } };
}
