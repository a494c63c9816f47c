import { useTranslate } from 'react-admin';

/** Returns a function for the texts of the list of languages: `text('remove', { context: 'action_command' })`. */
export function useLanguageTexts() {
  const translate = useTranslate();
  return (name: string, options?: object) => translate(`system.settings.languages.${name}`, options);
}
