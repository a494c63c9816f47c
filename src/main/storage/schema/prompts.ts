/*
 * Holds the prompts of the library and those of the writer, each with messages and inputs in
 * tables that share their column definitions. A writer's prompt can point to a library prompt and
 * note its version, but its messages and inputs are rows of their own, so a change to the library
 * does not reach them by itself. Child rows go with their prompt by cascade. The link from a
 * writer's prompt to the library has no cascade and blocks the deletion of a library prompt in use
 * while foreign keys are enforced.
 */
import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type {
  ModelSettings,
  PromptCategory,
  PromptInputType,
  PromptMessageRole,
  PromptType,
} from '#shared/records/prompts';
import {
  flagColumn,
  idColumn,
  jsonObjectColumn,
  jsonOrNullColumn,
  positionColumn,
  timestamps,
} from './columns';
import { llmProvidersTable } from './models';

const typeColumn = () => text('type').$type<PromptType>().notNull().default('scene_beat_completion');

/**
 * `settings` is not among these columns, because the two tables store it differently: as plain
 * text in the library, as a JSON column in the writer's prompts.
 */
const inputColumns = () => ({
  position: positionColumn(),
  key: text('key'),
  name: text('name').notNull(),
  description: text('description'),
  type: text('type').$type<PromptInputType>().notNull(),
  required: flagColumn('required').notNull().default(false),
  allowMultiple: flagColumn('allow_multiple').notNull().default(false),
  showInTweakerOnly: flagColumn('show_in_tweaker_only').notNull().default(false),
});

/**
 * Messages inserted without a `position` all get 0, so the order must be set on writing and asked
 * for on reading.
 */
const messageColumns = () => ({
  position: positionColumn(),
  role: text('role').$type<PromptMessageRole>().notNull(),
  content: text('content').notNull(),
});

// The library that ships with the program

export const promptLibraryTable = sqliteTable('prompt_library', {
  id: idColumn(),
  libraryId: text('library_id').notNull().unique(),
  name: text('name').notNull(),
  description: text('description'),
  type: typeColumn(),
  category: text('category').$type<PromptCategory>().notNull().default('general'),
  nsfw: flagColumn('nsfw').notNull().default(false),
  version: integer('version').notNull().default(1),
  changelog: text('changelog').notNull().default(''),
  autoAdd: flagColumn('auto_add').notNull().default(false),
  ...timestamps(),
});

/**
 * Refers to the generated `id` of the library row, not to its unique `libraryId`.
 */
const libraryPrompt = () =>
  text('prompt_library_id')
    .notNull()
    .references(() => promptLibraryTable.id, { onDelete: 'cascade' });

export const promptLibraryInputsTable = sqliteTable('prompt_library_inputs', {
  id: idColumn(),
  promptLibraryId: libraryPrompt(),
  ...inputColumns(),
  /** JSON text that the library writes and reads itself. */
  settings: text('settings'),
});

export const promptLibraryMessagesTable = sqliteTable('prompt_library_messages', {
  id: idColumn(),
  promptLibraryId: libraryPrompt(),
  ...messageColumns(),
});

/**
 * Nothing makes a pair unique. Deleting either prompt removes the row, so a prompt can lose a
 * dependency without being changed itself.
 */
export const promptLibraryDependenciesTable = sqliteTable('prompt_library_dependencies', {
  id: idColumn(),
  promptLibraryId: libraryPrompt(),
  dependencyPromptLibraryId: text('dependency_prompt_library_id')
    .notNull()
    .references(() => promptLibraryTable.id, { onDelete: 'cascade' }),
  position: positionColumn(),
});

// The writer's prompts

export const promptsTable = sqliteTable('prompts', {
  id: idColumn(),
  name: text('name').notNull(),
  description: text('description'),
  type: typeColumn(),
  nsfw: flagColumn('nsfw').notNull().default(false),
  libraryPromptId: text('library_prompt_id').references(() => promptLibraryTable.id),
  libraryPromptVersion: integer('library_prompt_version'),
  ...timestamps(),
});

const prompt = () =>
  text('prompt_id')
    .notNull()
    .references(() => promptsTable.id, { onDelete: 'cascade' });

/**
 * The `settings` column encodes what it is given. The library's text {"a":1} must be parsed before
 * it is copied here, or it is encoded a second time and read back as a string.
 */
export const promptInputsTable = sqliteTable('prompt_inputs', {
  id: idColumn(),
  promptId: prompt(),
  ...inputColumns(),
  settings: jsonOrNullColumn<unknown>('settings'),
});

export const promptMessagesTable = sqliteTable('prompt_messages', {
  id: idColumn(),
  promptId: prompt(),
  ...messageColumns(),
});

/**
 * Deleting a provider deletes these rows too, which can leave a prompt with no model.
 */
export const promptModelsTable = sqliteTable('prompt_models', {
  id: idColumn(),
  promptId: prompt(),
  name: text('name').notNull().default(''),
  connectionId: text('connection_id')
    .notNull()
    .references(() => llmProvidersTable.id, { onDelete: 'cascade' }),
  modelId: text('model_id'),
  position: positionColumn(),
  settings: jsonObjectColumn<ModelSettings>('settings').notNull().default({}),
  ...timestamps(),
});
