import type { LanguageAssetErrorCode } from '#shared/records/textcheck';
import { enMessages, texts } from '../../i18n';
import type { useTexts } from '../../i18n/use-texts';

type Translate = ReturnType<typeof useTexts>;

/** Translates a message about language files. It is the key of a text or an English sentence. */
export function formatLanguageFileMessage(
  translate: Translate,
  message: string | null | undefined,
  code = 'en',
  fallback = '',
): string {
  if (!message) return fallback;
  if (!/^system\.settings\.languageFiles\./.test(message)) return languageFileSentence(message);
  const name = `system.settings.languageFiles.${code === 'uk' ? 'ukrainian' : 'english'}.name`;
  return translate(message, { language: translate(name, { context: 'genitive' }) });
}

const { system } = enMessages.app as { system: { languageAssets: { said: Record<string, string> } } };
const keys = new Map(Object.entries(system.languageAssets.said).map(([key, text]) => [text, key]));

/**
 * Translates an English sentence. One with names of files or sizes has no translation of its own, only one for its
 * kind.
 */
export function languageFileSentence(sentence: string, kind?: LanguageAssetErrorCode | null): string {
  const key = keys.get(sentence) ?? kind;
  return key && texts.getLocale() !== 'en' ? texts.translate(`system.languageAssets.said.${key}`) : sentence;
}
