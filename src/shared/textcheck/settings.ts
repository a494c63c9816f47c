import { defaultSpellcheckSettings, SpellcheckSettings } from '../records/textcheck';

interface Locales {
  defaultLocales?: readonly string[];
  /** Absent: every locale is allowed. */
  allowedLocales?: Iterable<string>;
}

/** Any stored value as complete settings. A field that does not hold falls back to its default alone. */
export function normalizeSpellcheckSettings(
  value: unknown,
  { defaultLocales = ['en-US'], allowedLocales }: Locales = {},
): SpellcheckSettings {
  const defaults = defaultSpellcheckSettings(defaultLocales);
  if (typeof value !== 'object' || value === null) return defaults;
  const stored = value as Record<string, unknown>;
  const settings: Record<string, unknown> = { ...defaults };
  for (const [field, schema] of Object.entries(SpellcheckSettings.shape)) {
    const parsed = schema.safeParse(stored[field]);
    if (stored[field] !== undefined && parsed.success) settings[field] = parsed.data;
  }
  settings.customWords = cleanTexts(stored.customWords);
  settings.locales = allowed(stored.locales, allowedLocales) ?? defaults.locales;
  return settings as SpellcheckSettings;
}

/** A list that the writer emptied stays empty; one that the filter empties is none. */
function allowed(locales: unknown, allowedLocales?: Iterable<string>): string[] | undefined {
  if (!Array.isArray(locales)) return undefined;
  const cleaned = cleanTexts(locales);
  if (cleaned.length === 0 || !allowedLocales) return cleaned;
  const known = new Set(allowedLocales);
  const kept = cleaned.filter((locale) => known.has(locale));
  return kept.length > 0 ? kept : undefined;
}

/** The texts of a list, trimmed, without blank ones and repeats. */
export function cleanTexts(list: unknown): string[] {
  if (!Array.isArray(list)) return [];
  const texts = list.filter((item): item is string => typeof item === 'string').map((text) => text.trim());
  return [...new Set(texts)].filter((text) => text !== '');
}
