import { useTranslate } from 'react-admin';

/** `text('remove', { context: 'action_command' })`: the texts of the list of languages. */
export function useLanguageTexts() {
  const translate = useTranslate();
  return (name: string, options?: object) => translate(`system.settings.languages.${name}`, options);
}
