/*
 * Stores the outcome of the last text check of each scene and the grammar findings that are
 * ignored in it. A check has the scene as its key, so a scene has at most one. Ignored findings
 * are rows of their own, so replacing a check leaves them in place.
 */
import { sqliteTable, text, unique } from 'drizzle-orm/sqlite-core';
import type { IgnoredGrammarOccurrence } from '#shared/records/ignored-grammar';
import type { GrammarFinding, TextCheckLevel, WordSuggestion } from '#shared/records/textcheck';
import { idColumn, jsonArrayColumn, jsonObjectColumn, timeColumn, timestamps } from './columns';
import { novelColumn, sceneColumn } from './story';

/** The last check of a scene. It is valid while both hashes match. */
export const sceneTextChecksTable = sqliteTable('scene_text_checks', {
  sceneId: sceneColumn().primaryKey(),
  novelId: text('novel_id').notNull(),
  contentHash: text('content_hash').notNull(),
  configHash: text('config_hash').notNull(),
  locale: text('locale').notNull().default('en-US'),
  level: text('level').$type<TextCheckLevel>().notNull().default('picky'),
  checkedAt: timeColumn('checked_at'),
  words: jsonObjectColumn<Record<string, WordSuggestion>>('words').notNull().default({}),
  grammarFindings: jsonArrayColumn<GrammarFinding>('grammar_findings').notNull().default([]),
  ...timestamps(),
});

/**
 * The place of a finding is kept as its words and their surroundings, not as offsets, so an edit
 * elsewhere in the scene leaves the row as it is. The same `matchedText` with another `suffix` is
 * a second row.
 */
export const ignoredGrammarOccurrencesTable = sqliteTable(
  'ignored_grammar_occurrences',
  {
    id: idColumn(),
    novelId: novelColumn(),
    sceneId: sceneColumn(),
    surface: text('surface').$type<IgnoredGrammarOccurrence['surface']>().notNull(),
    ruleId: text('rule_id').notNull(),
    matchedText: text('matched_text').notNull(),
    prefix: text('prefix').notNull(),
    suffix: text('suffix').notNull(),
    ...timestamps(),
  },
  (table) => [
    unique('ignoredGrammarOccurrenceUnique').on(
      table.sceneId,
      table.surface,
      table.ruleId,
      table.matchedText,
      table.prefix,
      table.suffix,
    ),
  ],
);
