import { useTranslate } from 'react-admin';

/** `text('removeLabel', { context: 'action_command' })`: the texts of the list of labels. */
export function useLabelTexts() {
  const translate = useTranslate();
  return (name: string, options?: object) => translate(`novels.settings.labelManager.${name}`, options);
}
