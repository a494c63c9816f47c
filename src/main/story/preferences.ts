/*
 * Stores the preferences of a novel in one database row and turns that row into checked settings.
 * Each group of settings sits as JSON text in its own column, so a write serializes the groups and
 * a read parses them, fills gaps and validates the result. Changes after a switch of language or
 * the removal of n-grams also go through upsert, which keeps the merging of spellcheck settings in
 * one place. Damaged JSON is logged and read as null, after which the fallback of that group
 * applies.
 */
import { isDeepStrictEqual } from 'node:util';
import { eq } from 'drizzle-orm';
import type { z } from 'zod';
import {
  AutoSummarySettings,
  DialogueLineSettings,
  defaultAutoSummarySettings,
  defaultDialogueLineSettings,
  ExportSettings,
  FloaterSettings,
  NovelPreferences,
  NovelPreferencesInput,
} from '#shared/records/preferences';
import { SpellcheckSettings } from '#shared/records/textcheck';
import { offeredSpellcheckLocales } from '#shared/textcheck/locales';
import { defaultChecksFor } from '#shared/textcheck/novel-language';
import { changeSpellcheckSettings, normalizeSpellcheckSettings } from '#shared/textcheck/settings';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { prepared, type Value } from '../storage/prepared';
import { novelPreferencesTable as preferencesTable } from '../storage/schema';

const log = logger.child('STORY');

type Row = typeof preferencesTable.$inferSelect;

/**
 * The columns that hold JSON text. Upsert serializes just these fields, so a new group must be
 * added here to be written at all.
 */
const settingsFields = [
  'formatSettings',
  'autoSummarySettings',
  'spellcheckSettings',
  'exportSettings',
  'dialogueLineSettings',
  'floaterSettings',
] as const;
type SettingsField = (typeof settingsFields)[number];

const allowedLocales = offeredSpellcheckLocales.map(({ id }) => id);

const ofNovel = prepared((db, novelId: Value<string>) =>
  db.select().from(preferencesTable).where(eq(preferencesTable.novelId, novelId)),
);

/** The settings of each novel. Damaged or outdated settings are replaced with the defaults when they are read. */
export class NovelPreferencesModel {
  constructor(private readonly db: Database) {}

  /** Updates only the settings that the input contains. */
  upsert(input: NovelPreferencesInput): NovelPreferences {
    const { novelId, rememberViewPosition, outlineSidebarOpen, ...settings } =
      NovelPreferencesInput.parse(input);
    // The column is replaced as a whole, so a partial input such as { englishNgramRulesEnabled:
    // false } is first combined with the stored settings. Without a readable row, stored is
    // undefined.
    if (settings.spellcheckSettings) {
      const stored = this.getForNovel(novelId)?.spellcheckSettings;
      const checks = changeSpellcheckSettings(stored, settings.spellcheckSettings);
      settings.spellcheckSettings = SpellcheckSettings.parse(checks);
    }
    // Undefined means that the input lacks the group, and its column stays as it is.
    const changedFields = settingsFields.filter((field) => settings[field] !== undefined);
    const changed = {
      rememberViewPosition,
      outlineSidebarOpen,
      ...Object.fromEntries(changedFields.map((field) => [field, JSON.stringify(settings[field])])),
    };
    // One statement serves both a first save and a later one, with novelId deciding which it is.
    // Drizzle skips undefined values, so the two flags keep their stored values when the input
    // lacks them.
    const row = this.db
      .insert(preferencesTable)
      .values({ novelId, ...changed })
      .onConflictDoUpdate({
        target: preferencesTable.novelId,
        set: { ...changed, updatedAt: new Date().toISOString() },
      })
      .returning()
      .get();
    return readPreferences(row);
  }

  getForNovel(novelId: string): NovelPreferences | null {
    const [row] = ofNovel(this.db, novelId);
    if (!row) return null;
    // A row that fails validation despite the fallbacks counts as no row, so readers get null
    // instead of an exception.
    try {
      return readPreferences(row);
    } catch (error) {
      log.warn('Invalid novel preferences row, ignoring', { novelId, row, error });
      return null;
    }
  }

  /** Adapts the writing checks to a new language of the novel, unless the writer has changed their settings. */
  followLanguage(novelId: string, oldLanguage: string, language: string): void {
    const settings = this.getForNovel(novelId)?.spellcheckSettings;
    if (!settings) return;
    const before = defaultChecksFor(oldLanguage);
    const { locales, quoteStyle } = defaultChecksFor(language);
    // Each field is judged on its own. If the writer has changed the locales but not the quote
    // style, the locales stay and the quote style moves to that of the new language. Locales are
    // arrays, hence the deep comparison.
    this.upsert({
      novelId,
      spellcheckSettings: {
        locales: isDeepStrictEqual(settings.locales, before.locales) ? locales : settings.locales,
        quoteStyle: settings.quoteStyle === before.quoteStyle ? quoteStyle : settings.quoteStyle,
      },
    });
  }

  /**
   * Switches off the rules that need the downloaded English n-grams, after the writer has removed these. Returns the ids
   * of the novels whose settings have changed.
   */
  disableEnglishNgramsForAllNovels(): string[] {
    // The scan and the updates share a transaction, so an update that throws takes back the
    // earlier ones.
    return this.db.transaction(() => {
      // The filter works on normalized settings instead of in SQL, because the flag is inside the
      // JSON and a read may fill it in.
      const checked = this.db
        .select()
        .from(preferencesTable)
        .all()
        .map((row) => ({ novelId: row.novelId, settings: readSpellcheckSettings(row) }))
        .filter(({ settings }) => settings.englishNgramRulesEnabled);
      for (const { novelId } of checked)
        this.upsert({ novelId, spellcheckSettings: { englishNgramRulesEnabled: false } });
      return checked.map(({ novelId }) => novelId);
    });
  }
}

/**
 * The parsed groups come after the row's own fields and replace their JSON text. Invalid export or
 * floater settings become null, while formatSettings has no fallback here and is left to the final
 * parse.
 */
function readPreferences(row: Row): NovelPreferences {
  return NovelPreferences.parse({
    ...row,
    formatSettings: parsePreferenceJson(row, 'formatSettings'),
    autoSummarySettings: withDefaults(
      AutoSummarySettings,
      defaultAutoSummarySettings,
      parsePreferenceJson(row, 'autoSummarySettings'),
    ),
    spellcheckSettings: readSpellcheckSettings(row),
    exportSettings: ExportSettings.safeParse(parsePreferenceJson(row, 'exportSettings')).data ?? null,
    dialogueLineSettings: withDefaults(
      DialogueLineSettings,
      defaultDialogueLineSettings,
      parsePreferenceJson(row, 'dialogueLineSettings'),
    ),
    floaterSettings: FloaterSettings.safeParse(parsePreferenceJson(row, 'floaterSettings')).data ?? null,
  });
}

function readSpellcheckSettings(row: Row): SpellcheckSettings {
  const stored = parsePreferenceJson(row, 'spellcheckSettings');
  return normalizeSpellcheckSettings(stored, { defaultLocales: ['en-US'], allowedLocales });
}

/** Completes stored settings with the defaults. If any stored value is invalid, the defaults replace all of them. */
function withDefaults<Settings extends object>(
  schema: z.ZodType<Settings>,
  defaults: Settings,
  stored: unknown,
): Settings {
  // Stored fields come last and win over the defaults. Spreading null adds nothing, so a group
  // that was not set yields the plain defaults.
  return schema.safeParse({ ...defaults, ...(stored as object | null) }).data ?? defaults;
}

function parsePreferenceJson(row: Row, field: SettingsField): unknown {
  const json = row[field];
  if (json === null) return null;
  try {
    return JSON.parse(json);
  } catch (error) {
    // Returning null keeps one damaged column from making the rest of the row unreadable.
    log.warn(`Failed to parse novel ${field} JSON, ignoring`, { novelId: row.novelId, error });
    return null;
  }
}
