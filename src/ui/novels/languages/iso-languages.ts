import iso from 'iso-639-1';

export interface LanguageSuggestion {
  id: string;
  name: string;
}

/** All languages with a two-letter code, with names and order in the language of the interface. */
export function isoLanguageOptions(locale: string): LanguageSuggestion[] {
  const names = new Intl.DisplayNames([locale], { type: 'language', fallback: 'none' });
  const { compare } = new Intl.Collator(locale);
  const options = iso.getAllCodes().map((id) => ({ id, name: names.of(id) || iso.getName(id) || id }));
  // Some languages have two codes.
  return [...new Map(options.map((option) => [option.name, option])).values()].sort((one, other) =>
    compare(one.name, other.name),
  );
}
