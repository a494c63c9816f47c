import {
  defaultSpellcheckSettings,
  SpellcheckSettings,
  type SpellcheckSettingsChange,
} from '../records/textcheck';

interface Locales {
  defaultLocales?: readonly string[];
  /** The allowed locales, by default all. */
  allowedLocales?: Iterable<string>;
}

/** Converts any stored value to complete settings. Each invalid field gets its default. */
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

/** Applies a change to stored settings. */
export function changeSpellcheckSettings(
  stored: unknown,
  { learntWords = [], forgottenWords = [], ...changes }: SpellcheckSettingsChange,
): SpellcheckSettings {
  const changed = withChanges(normalizeSpellcheckSettings(stored), changes) as SpellcheckSettings;
  const kept = changed.customWords.filter((word) => !forgottenWords.includes(word));
  return { ...changed, customWords: cleanTexts([...kept, ...learntWords]) };
}

function withChanges(value: unknown, change: unknown): unknown {
  if (!isRecord(value) || !isRecord(change)) return change;
  const changed = Object.entries(change).map(([name, part]) => [name, withChanges(value[name], part)]);
  return { ...value, ...Object.fromEntries(changed) };
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Keeps the allowed locales. An empty list stays empty, but one that becomes empty here counts as missing. */
function allowed(locales: unknown, allowedLocales?: Iterable<string>): string[] | undefined {
  if (!Array.isArray(locales)) return undefined;
  const cleaned = cleanTexts(locales);
  if (cleaned.length === 0 || !allowedLocales) return cleaned;
  const known = new Set(allowedLocales);
  const kept = cleaned.filter((locale) => known.has(locale));
  return kept.length > 0 ? kept : undefined;
}

/** The trimmed texts of a list, without empty ones and duplicates. */
export function cleanTexts(list: unknown): string[] {
  if (!Array.isArray(list)) return [];
  const texts = list.filter((item): item is string => typeof item === 'string').map((text) => text.trim());
  return [...new Set(texts)].filter((text) => text !== '');
}
