import { integer, primaryKey, sqliteTable, text, unique } from 'drizzle-orm/sqlite-core';
import type { EditorDocument } from '#shared/documents/index';
import type { UndoSource } from '#shared/records/common';
import type { ViewPositionEntryType } from '#shared/records/novels';
import type {
  NovelRevisionSource,
  NovelStructureSnapshot,
  SceneRevisionSource,
} from '#shared/records/revisions';
import type { UndoActionType, UndoEntityType } from '#shared/records/undo';
import { flagColumn, idColumn, jsonObjectColumn, jsonOrNullColumn, timeColumn, timestamps } from './columns';
import { novelColumn, novelsTable, sceneColumn, scenesTable } from './story';

export const sceneRevisionsTable = sqliteTable('scene_revisions', {
  id: idColumn(),
  sceneId: sceneColumn(),
  novelId: text('novel_id').references(() => novelsTable.id, { onDelete: 'cascade' }),
  source: text('source').$type<SceneRevisionSource>().notNull().default('auto'),
  contentJson: jsonOrNullColumn<EditorDocument>('content_json'),
  contentText: text('content_text').notNull(),
  contentHash: text('content_hash').notNull(),
  ...timestamps(),
});

/** A single row with the id 1: the time at which every scene's text was last known to be in a revision. */
export const keptTextsTable = sqliteTable('kept_texts', {
  id: integer('id').primaryKey(),
  keptAt: text('kept_at').notNull(),
});

export const novelRevisionsTable = sqliteTable('novel_revisions', {
  id: idColumn(),
  novelId: novelColumn(),
  source: text('source').$type<NovelRevisionSource>().notNull().default('manual'),
  label: text('label'),
  structureJson: jsonOrNullColumn<NovelStructureSnapshot>('structure_json').notNull(),
  sceneRevisionMap: jsonObjectColumn<Record<string, string>>('scene_revision_map').notNull(),
  ...timestamps(),
});

/** The settings columns hold JSON text, which the preferences service parses. */
export const novelPreferencesTable = sqliteTable('novel_preferences', {
  novelId: novelColumn().primaryKey(),
  rememberViewPosition: flagColumn('remember_view_position').notNull().default(true),
  outlineSidebarOpen: flagColumn('outline_sidebar_open').notNull().default(true),
  formatSettings: text('format_settings'),
  autoSummarySettings: text('auto_summary_settings'),
  spellcheckSettings: text('spellcheck_settings'),
  exportSettings: text('export_settings'),
  dialogueLineSettings: text('dialogue_line_settings'),
  floaterSettings: text('floater_settings'),
  ...timestamps(),
});

export const novelViewPositionsTable = sqliteTable(
  'novel_view_positions',
  {
    id: idColumn(),
    novelId: novelColumn(),
    entryType: text('entry_type').$type<ViewPositionEntryType>().notNull(),
    entryId: text('entry_id').notNull(),
    sceneId: text('scene_id').references(() => scenesTable.id, { onDelete: 'set null' }),
  },
  (table) => [unique('novelUnique').on(table.novelId)],
);

/** There are no foreign keys, because an entry must outlive the row that it can restore. */
export const undoHistoryTable = sqliteTable('undo_history', {
  id: idColumn(),
  entityType: text('entity_type').$type<UndoEntityType>().notNull(),
  entityId: text('entity_id').notNull(),
  novelId: text('novel_id'),
  actionType: text('action_type').$type<UndoActionType>().notNull(),
  beforeJson: jsonOrNullColumn<unknown>('before_json'),
  afterJson: jsonOrNullColumn<unknown>('after_json'),
  description: text('description'),
  source: text('source').$type<UndoSource>().notNull().default('ui'),
  groupId: text('group_id'),
  undoneAt: text('undone_at'),
  invalidatedAt: text('invalidated_at'),
  ...timestamps(),
});

/**
 * The changes of each undo step to the rows of the story: changed columns, or the whole row when it was created or
 * deleted. `stands` is false for a change that could not be repeated by a redo.
 */
export const undoRowsTable = sqliteTable(
  'undo_rows',
  {
    stepId: text('step_id')
      .notNull()
      .references(() => undoHistoryTable.id, { onDelete: 'cascade' }),
    tableName: text('table_name').notNull(),
    rowKey: text('row_key').notNull(),
    beforeJson: text('before_json'),
    afterJson: text('after_json'),
    stands: flagColumn('stands').notNull().default(true),
  },
  (table) => [primaryKey({ columns: [table.stepId, table.tableName, table.rowKey] })],
);

/**
 * The changes of each step in the outline of a novel, as `OutlineHistory` repeats them. The first change of a novel has no step: it is
 * the outline before all others. What a deleted step has changed stays. Here and there, `outline` is all that the changes until then
 * have made.
 */
export const outlineChangesTable = sqliteTable('outline_changes', {
  id: integer('id').primaryKey(),
  novelId: novelColumn(),
  stepId: text('step_id').references(() => undoHistoryTable.id, { onDelete: 'set null' }),
  change: text('change').notNull(),
  outline: text('outline'),
});

/** Unused. Scenes and novels have their own tables of revisions. */
export const revisionsTable = sqliteTable('revisions', {
  id: idColumn(),
  entityId: text('entity_id').notNull(),
  entityType: text('entity_type').notNull(),
  fieldName: text('fieldName').notNull(),
  content: jsonOrNullColumn<unknown>('content'),
  date: timeColumn('date'),
  label: text('label'),
});
