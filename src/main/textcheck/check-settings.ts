/*
 * Turns the stored spellcheck preferences of a novel into settings, and settings into the input
 * for a check run. Stored JSON is read in one place, so a novel whose settings are missing or
 * unreadable gets the same defaults whichever function asks. The settings then travel with a text
 * and its locale until they become run options.
 */
import { eq } from 'drizzle-orm';
import {
  defaultSpellcheckSettings,
  type SpellcheckSettings,
  type TextCheckSurface,
} from '#shared/records/textcheck';
import { isEnglishLocale, normalizeCheckLocale, SUPPORTED_CHECK_LOCALES } from '#shared/textcheck/locales';
import type { RuleConfig } from '#shared/textcheck/rule-config';
import { normalizeSpellcheckSettings } from '#shared/textcheck/settings';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { novelPreferencesTable as preferences } from '../storage/schema';
import { CHECK_LEVEL } from './result-cache';
import type { TextCheckRunInput } from './runner';

const log = logger.child('SPELLCHECK_SERVICE');

/** The settings of a novel. Its locales are converted to those that the checks support. */
export function resolveCheckSettings(db: Database, novelId: string): SpellcheckSettings {
  const row = db
    .select({ stored: preferences.spellcheckSettings })
    .from(preferences)
    .where(eq(preferences.novelId, novelId))
    .get();
  return readSettings(novelId, row?.stored);
}

/** The novels whose results depend on the downloaded data of this language. */
export function novelsUsing(db: Database, language: 'en' | 'uk'): string[] {
  return db
    .select({ novelId: preferences.novelId, stored: preferences.spellcheckSettings })
    .from(preferences)
    .all()
    .filter(({ novelId, stored }) => {
      // Only the first locale counts. With `['en-US', 'uk-UA']`, a novel can be listed for 'en'
      // but not for 'uk'.
      const { locales, englishNgramRulesEnabled } = readSettings(novelId, stored);
      return language === 'uk'
        ? locales[0] === 'uk-UA'
        : englishNgramRulesEnabled && isEnglishLocale(locales[0]);
    })
    .map(({ novelId }) => novelId);
}

function readSettings(novelId: string, stored: string | null | undefined): SpellcheckSettings {
  if (!stored) return defaultSpellcheckSettings();
  try {
    const settings = normalizeSpellcheckSettings(JSON.parse(stored), {
      allowedLocales: SUPPORTED_CHECK_LOCALES,
    });
    const locales = settings.locales.map((locale) => normalizeCheckLocale(locale));
    // Two stored locales may be converted to the same supported one, so duplicates are removed
    // after the conversion. The Set keeps the order, which matters because `novelsUsing` looks at
    // the first locale.
    return { ...settings, locales: [...new Set(locales)] };
  } catch (error) {
    log.warn('Failed to parse spellcheck settings, using defaults', { novelId, error });
    return defaultSpellcheckSettings();
  }
}

export function checksGrammar(settings: SpellcheckSettings, surface: TextCheckSurface): boolean {
  return {
    default: settings.grammarCheckEnabled,
    summary: settings.summaryGrammarCheckEnabled,
    chat: settings.chatGrammarCheckEnabled,
    notes: settings.notesGrammarCheckEnabled,
  }[surface];
}

/** A text with everything that influences its check. */
export interface CheckedText {
  text: string;
  locale: string;
  settings: SpellcheckSettings;
  additionalWords: string[];
  rules?: RuleConfig;
}

export function toRunInput({
  text,
  locale,
  settings,
  additionalWords,
  rules,
}: CheckedText): TextCheckRunInput {
  const isEnglish = isEnglishLocale(locale);
  // Possessive forms and n-grams need both their setting and an English locale. The rules are
  // spread last, so a field of the same name in them would replace the value above.
  return {
    text,
    locale,
    level: CHECK_LEVEL,
    additionalWords,
    useAdditionalWordsForSuggestions: true,
    deriveEnglishPossessivesFromAdditionalWords: settings.autoAcceptLorePossessiveForms && isEnglish,
    ngramsEnabled: settings.englishNgramRulesEnabled && isEnglish,
    ...rules,
  };
}
