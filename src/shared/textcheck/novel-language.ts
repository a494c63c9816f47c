import type { QuoteStyle, SpellcheckSettings } from '../records/textcheck';
import { normalizeCheckLocale } from './locales';

const quoteStyles: Record<string, QuoteStyle> = {
  uk: 'angular',
  fr: 'angular',
  es: 'angular',
  it: 'angular',
  'pt-PT': 'angular',
  de: 'german',
};

/**
 * How a novel in this language is checked until its writer chooses otherwise. A language that nobody here knows is
 * not checked at all.
 */
export function checksOfLanguage(language: string): Pick<SpellcheckSettings, 'locales' | 'quoteStyle'> {
  const locale = normalizeCheckLocale(language, '');
  return {
    locales: locale ? [locale] : [],
    quoteStyle: quoteStyles[language] ?? quoteStyles[language.split('-')[0]!] ?? 'typographic',
  };
}
