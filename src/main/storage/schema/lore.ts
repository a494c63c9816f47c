/*
 * Defines the tables for lore: entries, groups and custom fields, the values of entries in those
 * fields, and the links from entries to scenes and to one another. Entries, groups and fields
 * spread `owner()`, whose two columns are both nullable, so the tables do not check which one is
 * set. `$type` narrows a column for TypeScript only; SQLite accepts other text. While foreign keys
 * are enforced, a reference without `onDelete` blocks the deletion of the row it points to.
 */
import { integer, primaryKey, sqliteTable, text, unique } from 'drizzle-orm/sqlite-core';
import type {
  LoreAiContextMode,
  LoreAiVisibility,
  LoreFieldValueContent,
  LoreMatchSourceType,
} from '#shared/records/lore';
import {
  flagColumn,
  idColumn,
  jsonArrayColumn,
  jsonOrNullColumn,
  positionColumn,
  stateColumn,
  timestamps,
} from './columns';
import { novelsTable, sceneColumn, scenesTable, seriesTable } from './story';

/** Lore belongs to a novel or is shared by a series. */
const owner = () => ({
  novelId: text('novel_id').references(() => novelsTable.id),
  seriesId: text('series_id').references(() => seriesTable.id),
});

/**
 * No column ties an entry to a group, so deleting a group row touches no entry.
 */
export const loreGroupsTable = sqliteTable('lore_groups', {
  id: idColumn(),
  state: stateColumn(),
  color: text('color'),
  name: text('name'),
  tags: jsonArrayColumn<string>('tags').notNull().default([]),
  ...owner(),
  ...timestamps(),
});

/**
 * Field values go with a deleted entry by cascade, but its rows in `loreEntriesRelations` and
 * `scenesToLoreEntries` do not and must be removed first. Raw SQL must write `aiVisibility` and
 * `promptInclusions` without an underscore, unlike most column names here.
 */
export const loreEntriesTable = sqliteTable('lore_entries', {
  id: idColumn(),
  state: stateColumn(),
  type: text('type'),
  color: text('color'),
  name: text('name'),
  description: text('description'),
  notes: text('notes'),
  aiVisibility: text('aiVisibility').$type<LoreAiVisibility>().notNull().default('visible'),
  promptInclusions: jsonArrayColumn<string>('promptInclusions').notNull().default([]),
  aliases: jsonArrayColumn<string>('aliases').notNull().default([]),
  tags: jsonArrayColumn<string>('tags').notNull().default([]),
  ...owner(),
  ...timestamps(),
});

/**
 * Deleting a field also deletes its options and its values in entries, by the cascades of those
 * tables. `showInList` has no default, so it can be null as well as true or false.
 */
export const loreFieldsTable = sqliteTable('lore_fields', {
  id: idColumn(),
  state: stateColumn(),
  name: text('name').notNull(),
  type: text('type').notNull(),
  aiContext: text('ai_context').$type<LoreAiContextMode>().default('always'),
  showInList: flagColumn('show_in_list'),
  /** The types of entries that have this field. */
  collects: jsonArrayColumn<string>('collects').notNull().default([]),
  ...owner(),
  ...timestamps(),
});

/**
 * An entry's value is JSON with no foreign key to these rows, so deleting an option changes no
 * stored value. Options inserted without a `position` all get 0 and then have no order among
 * themselves.
 */
export const loreFieldSelectOptionsTable = sqliteTable('lore_field_select_options', {
  id: idColumn(),
  label: text('label').notNull(),
  color: text('color'),
  position: positionColumn(),
  state: stateColumn(),
  loreFieldId: text('lore_field_id')
    .notNull()
    .references(() => loreFieldsTable.id, { onDelete: 'cascade' }),
  ...timestamps(),
});

/** The value of a custom field in an entry. */
export const loreEntriesToLoreFields = sqliteTable(
  'lore_entries_to_lore_fields',
  {
    id: idColumn(),
    content: jsonOrNullColumn<LoreFieldValueContent>('content'),
    loreEntryId: text('lore_entry_id')
      .notNull()
      .references(() => loreEntriesTable.id, { onDelete: 'cascade' }),
    loreFieldId: text('lore_field_id')
      .notNull()
      .references(() => loreFieldsTable.id, { onDelete: 'cascade' }),
  },
  (table) => [unique('unq').on(table.loreEntryId, table.loreFieldId)],
);

/**
 * A link has a direction: (A, B) and (B, A) are two different rows, while a second (A, B) breaks
 * the primary key. Code that wants all links of an entry must look in both columns.
 */
export const loreEntriesRelations = sqliteTable(
  'lore_entries_relations',
  {
    loreEntryId: text('lore_entry_id')
      .notNull()
      .references(() => loreEntriesTable.id),
    relatedId: text('related_id')
      .notNull()
      .references(() => loreEntriesTable.id),
    relatedType: text('related_type').$type<'lore_entry'>(),
  },
  (table) => [primaryKey({ columns: [table.loreEntryId, table.relatedId] })],
);

/**
 * A scene and an entry share at most one row, so a changed link must update `state` instead of
 * inserting again. Mentions are kept apart in `loreMatchesTable`, where the same pair can occur
 * many times.
 */
export const scenesToLoreEntries = sqliteTable(
  'scenes_to_lore_entries',
  {
    sceneId: sceneColumn(),
    loreEntryId: text('lore_entry_id')
      .notNull()
      .references(() => loreEntriesTable.id),
    state: stateColumn(),
  },
  (table) => [primaryKey({ columns: [table.sceneId, table.loreEntryId] })],
);

/** Unused, and always empty. The options of a field are in `loreFieldSelectOptionsTable`. */
export const loreFieldsToOptions = sqliteTable(
  'lore_fields_to_options',
  {
    loreFieldId: text('lore_field_id')
      .notNull()
      .references(() => loreFieldsTable.id),
    optionId: text('option_id')
      .notNull()
      .references(() => loreFieldSelectOptionsTable.id),
  },
  (table) => [primaryKey({ columns: [table.loreFieldId, table.optionId] })],
);

/**
 * Mentions of lore entries. `sourceId` is the scene, note or entry whose text the offsets refer to. Those of a deleted
 * entry stay until the texts have been searched again.
 */
export const loreMatchesTable = sqliteTable('lore_matches', {
  id: idColumn(),
  sceneId: text('scene_id').references(() => scenesTable.id, { onDelete: 'cascade' }),
  loreEntryId: text('lore_entry_id').notNull(),
  sourceType: text('source_type').$type<LoreMatchSourceType>().notNull().default('manuscript'),
  sourceId: text('source_id').notNull(),
  startIndex: integer('start_index').notNull(),
  endIndex: integer('end_index').notNull(),
  matchedText: text('matched_text').notNull(),
  isManual: flagColumn('is_manual').default(false),
});
