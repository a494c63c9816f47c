/*
 * Translates texts by their short name below one common key.
 */
import { useTranslate } from 'react-admin';

export function useTraitTexts() {
  const translate = useTranslate();
  return (name: string, values?: object) => translate(`ai.providers.dialog.modelTraits.${name}`, values);
}
