import { useTranslate } from 'react-admin';

/** Returns a function for the texts of the list of labels: `text('removeLabel', { context: 'action_command' })`. */
export function useLabelTexts() {
  const translate = useTranslate();
  return (name: string, options?: object) => translate(`novels.settings.labelManager.${name}`, options);
}
