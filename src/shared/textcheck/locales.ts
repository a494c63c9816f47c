/**
 * Defines the languages for checking text and brings locale ids into one standard form. The full
 * list also has entries that are hidden or that the checks do not support, so the choice for
 * writers is filtered from it, and the default selection from that choice. Normalizing does not
 * use this list: it looks up a map built from the supported ids alone. Everything is computed once
 * when the module loads, so the lists must be declared before the values derived from them.
 */
export interface SpellcheckLocaleOption {
  id: string;
  name: string;
  labelKey: string;
  enabledInUi: boolean;
  defaultSelected: boolean;
}

const shown = (id: string, name: string, label: string): SpellcheckLocaleOption => ({
  id,
  name,
  labelKey: `novels.settings.spellcheck.localeNames.${label}`,
  enabledInUi: true,
  defaultSelected: id === 'en-US',
});
/**
 * Takes over everything from `shown` and then switches the entry off, so the spread has to come
 * first.
 */
const hidden = (id: string, name: string, label: string) => ({
  ...shown(id, name, label),
  enabledInUi: false,
});

/**
 * An entry here is not yet offered. Spanish, for example, is enabled but is missing from the
 * supported ids, so the filter below drops it.
 */
export const SPELLCHECK_LOCALES: readonly SpellcheckLocaleOption[] = [
  shown('en-US', 'English (United States)', 'enUS'),
  shown('en-GB', 'English (United Kingdom)', 'enGB'),
  shown('en-AU', 'English (Australia)', 'enAU'),
  shown('en-CA', 'English (Canada)', 'enCA'),
  shown('en-NZ', 'English (New Zealand)', 'enNZ'),
  shown('es', 'Spanish', 'es'),
  shown('fr', 'French', 'fr'),
  shown('de-DE', 'German', 'de'),
  hidden('de', 'German', 'de'),
  shown('it', 'Italian', 'it'),
  shown('pt-BR', 'Portuguese (Brazil)', 'ptBR'),
  shown('pt-PT', 'Portuguese (Portugal)', 'ptPT'),
  hidden('pt', 'Portuguese', 'pt'),
  shown('nl', 'Dutch', 'nl'),
  shown('pl', 'Polish', 'pl'),
  shown('uk-UA', 'Ukrainian', 'ukUA'),
];

/** Locales that the checks support. */
export const SUPPORTED_CHECK_LOCALES: readonly string[] = [
  'en',
  'en-US',
  'en-GB',
  'en-CA',
  'en-AU',
  'en-NZ',
  'en-ZA',
  'uk',
  'uk-UA',
];

/** The languages that writers can choose. */
export const offeredSpellcheckLocales = SPELLCHECK_LOCALES.filter(
  ({ id, enabledInUi }) => enabledInUi && SUPPORTED_CHECK_LOCALES.includes(id),
);

/**
 * With the current lists this is just `en-US`.
 */
export const defaultSpellcheckLocales: readonly string[] = offeredSpellcheckLocales
  .filter(({ defaultSelected }) => defaultSelected)
  .map(({ id }) => id);

/**
 * Keys are in lower case, and values have the standard spelling. A bare `en` or `uk` gets a
 * region, which is why the ids without a hyphen are left out of the generated pairs.
 */
const canonicalLocales = new Map([
  ['en', 'en-US'],
  ['uk', 'uk-UA'],
  ...SUPPORTED_CHECK_LOCALES.filter((id) => id.includes('-')).map((id) => [id.toLowerCase(), id] as const),
]);

/** The standard form of a locale, or the fallback if it is not supported. */
export function normalizeCheckLocale(value: unknown, fallback = 'en-US'): string {
  // Spaces and case do not matter: ` EN-gb ` gives `en-GB`. The fallback is returned unchecked.
  return (typeof value === 'string' && canonicalLocales.get(value.trim().toLowerCase())) || fallback;
}

export function isEnglishLocale(value: unknown): boolean {
  return typeof value === 'string' && value.trim() !== '' && normalizeCheckLocale(value).startsWith('en');
}
