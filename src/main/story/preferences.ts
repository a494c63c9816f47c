import { isDeepStrictEqual } from 'node:util';
import { eq, sql } from 'drizzle-orm';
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
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { offeredSpellcheckLocales } from '#shared/textcheck/locales';
import { defaultChecksFor } from '#shared/textcheck/novel-language';
import { normalizeSpellcheckSettings } from '#shared/textcheck/settings';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { novelPreferencesTable as preferencesTable } from '../storage/schema';

const log = logger.child('STORY');

type Row = typeof preferencesTable.$inferSelect;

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

/** The settings of each novel. What is stored may be damaged or of an older form; what is read is always usable. */
export class NovelPreferencesModel {
  constructor(private readonly db: Database) {}

  /** Changes what the input carries and leaves the rest. */
  upsert(input: NovelPreferencesInput): NovelPreferences {
    const { novelId, rememberViewPosition, outlineSidebarOpen, ...settings } =
      NovelPreferencesInput.parse(input);
    const given = settingsFields.filter((field) => settings[field] !== undefined);
    const changed = {
      rememberViewPosition,
      outlineSidebarOpen,
      ...Object.fromEntries(given.map((field) => [field, JSON.stringify(settings[field])])),
    };
    const row = this.db
      .insert(preferencesTable)
      .values({ novelId, ...changed })
      .onConflictDoUpdate({
        target: preferencesTable.novelId,
        set: { ...changed, updatedAt: sql`current_timestamp` },
      })
      .returning()
      .get();
    return readPreferences(row);
  }

  getForNovel(novelId: string): NovelPreferences | null {
    const row = this.db.select().from(preferencesTable).where(eq(preferencesTable.novelId, novelId)).get();
    if (!row) return null;
    try {
      return readPreferences(row);
    } catch (error) {
      log.warn('Invalid novel preferences row, ignoring', { novelId, row, error });
      return null;
    }
  }

  /** The checks go with the novel's language where its writer has not chosen otherwise. */
  followLanguage(novelId: string, former: string, language: string): void {
    const settings = this.getForNovel(novelId)?.spellcheckSettings;
    if (!settings) return;
    const before = defaultChecksFor(former);
    const { locales, quoteStyle } = defaultChecksFor(language);
    this.upsert({
      novelId,
      spellcheckSettings: {
        ...settings,
        locales: isDeepStrictEqual(settings.locales, before.locales) ? locales : settings.locales,
        quoteStyle: settings.quoteStyle === before.quoteStyle ? quoteStyle : settings.quoteStyle,
      },
    });
  }

  /** Answers the novels whose settings it changed. */
  disableEnglishNgramsForAllNovels(): string[] {
    return this.db.transaction((tx) => {
      const checked = tx
        .select()
        .from(preferencesTable)
        .all()
        .map((row) => ({ novelId: row.novelId, settings: readSpellcheckSettings(row) }))
        .filter(({ settings }) => settings.englishNgramRulesEnabled);
      for (const { novelId, settings } of checked) {
        this.upsert({ novelId, spellcheckSettings: { ...settings, englishNgramRulesEnabled: false } });
      }
      return checked.map(({ novelId }) => novelId);
    });
  }
}

function readPreferences(row: Row): NovelPreferences {
  return NovelPreferences.parse({
    ...row,
    formatSettings: parsePreferenceJson(row, 'formatSettings'),
    autoSummarySettings: complete(
      AutoSummarySettings,
      defaultAutoSummarySettings,
      parsePreferenceJson(row, 'autoSummarySettings'),
    ),
    spellcheckSettings: readSpellcheckSettings(row),
    exportSettings: ExportSettings.safeParse(parsePreferenceJson(row, 'exportSettings')).data ?? null,
    dialogueLineSettings: complete(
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

/** The defaults with the members that are stored; one that does not hold spoils them all. */
function complete<Settings extends object>(
  schema: z.ZodType<Settings>,
  defaults: Settings,
  stored: unknown,
): Settings {
  return schema.safeParse({ ...defaults, ...(stored as object | null) }).data ?? defaults;
}

function parsePreferenceJson(row: Row, field: SettingsField): unknown {
  const json = row[field];
  if (json === null) return null;
  try {
    return JSON.parse(json);
  } catch (error) {
    log.warn(`Failed to parse novel ${field} JSON, ignoring`, { novelId: row.novelId, error });
    return null;
  }
}
