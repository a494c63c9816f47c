/*
 * Keeps one check result per scene in the database and computes the two hashes that show which
 * text and settings it belongs to. Reading a row does not look at the hashes, so comparing them is
 * left to the caller. A new result replaces the earlier one of the same scene, and invalidating a
 * scene or a novel deletes the rows.
 */
import { statSync } from 'node:fs';
import { eq, inArray } from 'drizzle-orm';
import type { GrammarFinding, SpellcheckSettings, WordSuggestion } from '#shared/records/textcheck';
import type { RuleConfig } from '#shared/textcheck/rule-config';
import type { Database } from '../storage/database';
import { hashText } from '../storage/hashes';
import { sceneTextChecksTable as checks } from '../storage/schema';
import { languageFiles } from './ngram-status';
import { rulesVersion } from './rules-version';

export const CHECK_LEVEL = 'picky';

export interface TextCheckCacheKeys {
  contentHash: string;
  configHash: string;
}

/**
 * The version of the rules and of the downloaded data that a check uses. After an update of either, stored results are
 * outdated.
 */
function pipelineVersion(locale: string | null, { englishNgramRulesEnabled }: SpellcheckSettings): string {
  // Size and modification time represent the content, so a replaced file changes the version
  // without being read. A missing file gives undefined, which JSON writes as null, so installing
  // it later changes the version too.
  const files = languageFiles(locale, englishNgramRulesEnabled).map((path) => {
    const file = statSync(path, { throwIfNoEntry: false });
    return file && [file.size, file.mtimeMs];
  });
  return JSON.stringify([rulesVersion, ...files]);
}

interface CheckedScene extends TextCheckCacheKeys {
  sceneId: string;
  novelId: string;
  /** Null if the checks of the novel are switched off. */
  locale: string | null;
  checkedAt: string;
  words: Record<string, WordSuggestion>;
  grammarFindings: GrammarFinding[];
}

/** Stores the last result of each scene, with hashes of the text and settings that it belongs to. */
export class TextCheckCacheManager {
  constructor(private readonly db: Database) {}

  /**
   * Text and configuration are hashed apart, so a changed text can be told from changed settings.
   * `additionalWords` is hashed as given: the same words in another order give another
   * `configHash`.
   */
  toCacheKeys(
    plainText: string,
    locale: string | null,
    settings: SpellcheckSettings,
    additionalWords: string[],
    rules?: RuleConfig,
  ): TextCheckCacheKeys {
    // The order of these fields influences the hash.
    const config = {
      pipelineVersion: pipelineVersion(locale, settings),
      locale,
      customWords: settings.customWords,
      autoAcceptLorePossessiveForms: settings.autoAcceptLorePossessiveForms,
      grammarCheckEnabled: settings.grammarCheckEnabled,
      englishNgramRulesEnabled: settings.englishNgramRulesEnabled,
      quoteStyle: settings.quoteStyle,
      apostrophePolicy: settings.apostrophePolicy,
      compoundHyphenationPolicy: settings.compoundHyphenationPolicy,
      dashPunctuationPolicy: settings.dashPunctuationPolicy,
      doubleHyphenRuleEnabled: settings.doubleHyphenRuleEnabled,
      enabledRules: rules?.enabledRules ?? null,
      disabledRules: rules?.disabledRules ?? null,
      ruleOptions: rules?.ruleOptions ?? null,
      level: CHECK_LEVEL,
      additionalWords,
      useAdditionalWordsForSuggestions: true,
      deriveEnglishPossessivesFromAdditionalWords: settings.autoAcceptLorePossessiveForms,
    };
    return { contentHash: hashText(plainText), configHash: hashText(JSON.stringify(config)) };
  }

  getCachedRow(sceneId: string) {
    return this.db.select().from(checks).where(eq(checks.sceneId, sceneId)).get();
  }

  /**
   * The conflict on `sceneId` turns the insert into an update, so a scene never has two rows. A
   * null locale is stored as "disabled".
   */
  upsertRow({ sceneId, locale, ...checked }: CheckedScene) {
    const values = { ...checked, locale: locale ?? 'disabled', level: CHECK_LEVEL } as const;
    this.db
      .insert(checks)
      .values({ sceneId, ...values })
      .onConflictDoUpdate({ target: checks.sceneId, set: { ...values, updatedAt: checked.checkedAt } })
      .run();
  }

  invalidateScene(sceneId: string) {
    this.clearScenes([sceneId]);
  }

  invalidateNovel(novelId: string) {
    this.db.delete(checks).where(eq(checks.novelId, novelId)).run();
  }

  /**
   * Blank and repeated ids are dropped first, so `['one', '', 'one']` deletes just the row of
   * "one". If no id is left, no statement runs.
   */
  clearScenes(sceneIds: readonly string[]) {
    const ids = [...new Set(sceneIds)].filter((id) => id.trim());
    if (ids.length > 0) this.db.delete(checks).where(inArray(checks.sceneId, ids)).run();
  }
}
