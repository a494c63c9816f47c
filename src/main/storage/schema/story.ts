/*
 * Declares the tables of the writing itself: series, novels, their acts, chapters and scenes, and
 * the labels, languages and notes around them. Each level points to its parent, and deleting an
 * act takes its chapters and their scenes with it. The cascade does not start at the novel,
 * though: its acts and label links have to be gone before its row can be deleted while foreign
 * keys are enforced. The two column helpers give other tables a required parent that does cascade.
 */
import { primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { EditorDocument } from '#shared/documents/index';
import type { PointOfView, StructureMode } from '#shared/records/novels';
import type { Scene } from '#shared/records/structure';
import { flagColumn, idColumn, jsonOrNullColumn, positionColumn, stateColumn, timestamps } from './columns';

export const seriesTable = sqliteTable('series', {
  id: idColumn(),
  state: stateColumn(),
  title: text('title').notNull(),
  description: text('description').default(''),
  ...timestamps(),
});

/**
 * The series reference has no delete rule, so SQLite refuses to delete a series that a novel still
 * names; the novel's seriesId has to be cleared first. The seriesIndex is text and can hold a
 * value such as 'Book 1'.
 */
export const novelsTable = sqliteTable('novels', {
  id: idColumn(),
  /** 'leaving' is a novel that is being deleted in the background and is no longer shown. */
  state: stateColumn<'leaving'>(),
  title: text('title').notNull(),
  author: text('author'),
  tense: text('tense').notNull(),
  language: text('language').notNull(),
  structureMode: text('structure_mode').$type<StructureMode>().notNull().default('acts_chapters_scenes'),
  pov: jsonOrNullColumn<PointOfView>('pov'),
  seriesIndex: text('series_index'),
  publishedDate: text('published_date'),
  seriesId: text('series_id').references(() => seriesTable.id),
  ...timestamps(),
});

/** The novel of a row that is deleted with it. */
export const novelColumn = () =>
  text('novel_id')
    .notNull()
    .references(() => novelsTable.id, { onDelete: 'cascade' });

/**
 * Acts are not deleted with their novel, unlike rows that use novelColumn. Deleting the acts first
 * also clears the chapters and scenes below them.
 */
export const actsTable = sqliteTable('acts', {
  id: idColumn(),
  state: stateColumn(),
  title: text('title').notNull(),
  numerate: flagColumn('numerate'),
  position: positionColumn(),
  novelId: text('novel_id')
    .notNull()
    .references(() => novelsTable.id),
  ...timestamps(),
});

export const chaptersTable = sqliteTable('chapters', {
  id: idColumn(),
  state: stateColumn(),
  title: text('title').notNull(),
  numerate: flagColumn('numerate'),
  position: positionColumn(),
  actId: text('act_id')
    .notNull()
    .references(() => actsTable.id, { onDelete: 'cascade' }),
  ...timestamps(),
});

/**
 * The column for pov expresses a missing point of view as null, so NonNullable takes that case out
 * of the stored JSON type.
 */
export const scenesTable = sqliteTable('scenes', {
  id: idColumn(),
  state: stateColumn(),
  subtitle: text('subtitle'),
  summary: text('summary'),
  content: jsonOrNullColumn<EditorDocument>('content'),
  position: positionColumn(),
  includeInContext: flagColumn('include_in_context'),
  chapterId: text('chapter_id')
    .notNull()
    .references(() => chaptersTable.id, { onDelete: 'cascade' }),
  pov: jsonOrNullColumn<NonNullable<Scene['pov']>>('pov'),
  ...timestamps(),
});

/** The scene of a row that is deleted with it. */
export const sceneColumn = () =>
  text('scene_id')
    .notNull()
    .references(() => scenesTable.id, { onDelete: 'cascade' });

/** Labels are shared by all novels. */
export const labelsTable = sqliteTable('labels', {
  id: idColumn(),
  label: text('label').notNull(),
  color: text('color'),
  position: positionColumn(),
});

/**
 * The pair is the key, so a label can be attached to a novel only once. Neither side cascades, and
 * the links have to be removed before the novel or the label.
 */
export const novelsToLabels = sqliteTable(
  'novels_to_labels',
  {
    novelId: text('novel_id')
      .notNull()
      .references(() => novelsTable.id),
    labelId: text('label_id')
      .notNull()
      .references(() => labelsTable.id),
  },
  (table) => [primaryKey({ columns: [table.novelId, table.labelId] })],
);

/**
 * Links disappear with their scene but block the deletion of their label. The state is not part of
 * the key, so a pair that exists in one state has to be updated, not inserted again, to get
 * another.
 */
export const scenesLabelsTable = sqliteTable(
  'scenes_labels',
  {
    sceneId: sceneColumn(),
    labelId: text('label_id')
      .notNull()
      .references(() => labelsTable.id),
    state: stateColumn(),
  },
  (table) => [primaryKey({ columns: [table.sceneId, table.labelId] })],
);

export const languagesTable = sqliteTable('languages', {
  id: idColumn(),
  name: text('name').notNull(),
  position: positionColumn(),
});

/**
 * A note may belong to no novel, which is why novelColumn, with its NOT NULL, is not used here. A
 * note that has a novel is still deleted with it.
 */
export const notesTable = sqliteTable('notes', {
  id: idColumn(),
  state: stateColumn(),
  name: text('name'),
  favourite: flagColumn('favourite'),
  content: jsonOrNullColumn<EditorDocument>('content'),
  novelId: text('novel_id').references(() => novelsTable.id, { onDelete: 'cascade' }),
  ...timestamps(),
});
