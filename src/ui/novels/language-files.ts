import type { useTranslate } from 'react-admin';

type Translate = ReturnType<typeof useTranslate>;

export function languageFileLanguageName(translate: Translate, code: string, form?: 'genitive'): string {
  const language = code === 'uk' ? 'ukrainian' : 'english';
  return translate(`system.settings.languageFiles.${language}.name`, { context: form });
}

/** What the program says about its language files: the key of a text, or a sentence that stands as it is. */
export function formatLanguageFileMessage(
  translate: Translate,
  message: string | null | undefined,
  code = 'en',
  fallback = '',
): string {
  if (!message) return fallback;
  if (!/^system\.settings\.languageFiles\./.test(message)) return message;
  return translate(message, { language: languageFileLanguageName(translate, code, 'genitive') });
}
