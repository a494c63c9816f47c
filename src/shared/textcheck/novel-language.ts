/*
 * Picks the checked locales and the quotation mark style that suit a language code.
 */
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

/** The default checks for a language. An unknown language is not checked. */
export function defaultChecksFor(language: string): Pick<SpellcheckSettings, 'locales' | 'quoteStyle'> {
  const locale = normalizeCheckLocale(language, '');
  // The full code is tried before its first part: `de-AT` gets `german` through `de`, while
  // `pt-BR` matches neither way and gets `typographic`.
  return {
    locales: locale ? [locale] : [],
    quoteStyle: quoteStyles[language] ?? quoteStyles[language.split('-')[0]!] ?? 'typographic',
  };
}
