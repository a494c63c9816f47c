/*
 * Tells Drizzle's relational queries how the tables join. It changes nothing in the database:
 * foreign keys and delete actions are set at the tables. A `one` names its columns through `by`,
 * while a `many` names none and takes them from the `one` that points back, so each `many` needs
 * exactly one such counterpart. Where two tables are linked twice, a shared `relationName` pairs
 * the sides. The callbacks run when the query builder is set up with `databaseSchema`, so a
 * relation must be exported to take effect.
 */
import { type AnyColumn, relations } from 'drizzle-orm';
import {
  chatBranchesTable,
  chatConversationsTable,
  chatMessageAttachmentsTable,
  chatMessagesTable,
  chatToolInvocationsTable,
} from './chat';
import { ignoredGrammarOccurrencesTable, sceneTextChecksTable } from './checks';
import {
  novelPreferencesTable,
  novelRevisionsTable,
  novelViewPositionsTable,
  sceneRevisionsTable,
} from './history';
import {
  loreEntriesRelations,
  loreEntriesTable,
  loreEntriesToLoreFields,
  loreFieldSelectOptionsTable,
  loreFieldsTable,
  loreFieldsToOptions,
  loreGroupsTable,
  loreMatchesTable,
  scenesToLoreEntries,
} from './lore';
import { llmProvidersTable } from './models';
import {
  promptInputsTable,
  promptLibraryDependenciesTable,
  promptLibraryInputsTable,
  promptLibraryMessagesTable,
  promptLibraryTable,
  promptMessagesTable,
  promptModelsTable,
  promptsTable,
} from './prompts';
import {
  actsTable,
  chaptersTable,
  labelsTable,
  notesTable,
  novelsTable,
  novelsToLabels,
  scenesLabelsTable,
  scenesTable,
  seriesTable,
} from './story';

/** Relates rows by a column that holds the id of the other row. */
const by = <Column extends AnyColumn, Id extends AnyColumn>(column: Column, id: Id) => ({
  fields: [column] as [Column],
  references: [id] as [Id],
});

// Series, novels and structure

export const seriesRelations = relations(seriesTable, ({ many }) => ({
  novels: many(novelsTable),
  loreGroups: many(loreGroupsTable),
  loreEntries: many(loreEntriesTable),
  loreFields: many(loreFieldsTable),
}));

/**
 * For `viewPosition` and `preferences` the other table holds the key, so `by` starts from the
 * novel's own id. Both are single because `novelId` is unique there, and both are null for a novel
 * without such a row. Scenes have no direct relation here: they are reached through acts and
 * chapters.
 */
export const novelsRelations = relations(novelsTable, ({ one, many }) => ({
  series: one(seriesTable, by(novelsTable.seriesId, seriesTable.id)),
  novelsToLabels: many(novelsToLabels),
  acts: many(actsTable),
  loreGroups: many(loreGroupsTable),
  loreEntries: many(loreEntriesTable),
  loreFields: many(loreFieldsTable),
  notes: many(notesTable),
  chatConversations: many(chatConversationsTable),
  novelRevisions: many(novelRevisionsTable),
  viewPosition: one(novelViewPositionsTable, by(novelsTable.id, novelViewPositionsTable.novelId)),
  preferences: one(novelPreferencesTable, by(novelsTable.id, novelPreferencesTable.novelId)),
}));

/**
 * The chapters come in no promised order unless the query asks for one. This holds for every
 * `many` in the schema.
 */
export const actsRelations = relations(actsTable, ({ one, many }) => ({
  novel: one(novelsTable, by(actsTable.novelId, novelsTable.id)),
  chapters: many(chaptersTable),
}));

/**
 * A chapter has no relation to its novel; a query reaches it through `act`.
 */
export const chaptersRelations = relations(chaptersTable, ({ one, many }) => ({
  act: one(actsTable, by(chaptersTable.actId, actsTable.id)),
  scenes: many(scenesTable),
}));

/**
 * `scenesLabels` and `scenesToLoreEntries` give link rows, so a query must nest `label` or
 * `loreEntry` to get the thing itself. `textCheck` is null for a scene without a check, and it is
 * loaded even when its hashes no longer match, so the caller must compare them.
 */
export const scenesRelations = relations(scenesTable, ({ one, many }) => ({
  chapter: one(chaptersTable, by(scenesTable.chapterId, chaptersTable.id)),
  scenesLabels: many(scenesLabelsTable),
  scenesToLoreEntries: many(scenesToLoreEntries),
  loreMatches: many(loreMatchesTable),
  sceneRevisions: many(sceneRevisionsTable),
  ignoredGrammarOccurrences: many(ignoredGrammarOccurrencesTable),
  textCheck: one(sceneTextChecksTable, by(scenesTable.id, sceneTextChecksTable.sceneId)),
}));

/**
 * The `notes` list of a novel takes its columns from here and cannot be resolved without this
 * relation.
 */
export const notesRelations = relations(notesTable, ({ one }) => ({
  novel: one(novelsTable, by(notesTable.novelId, novelsTable.id)),
}));

// Labels

export const labelsRelations = relations(labelsTable, ({ many }) => ({
  novelsToLabels: many(novelsToLabels),
  scenesLabels: many(scenesLabelsTable),
}));

/**
 * The two `one` sides turn the link table into a many-to-many relation: novel to link row to
 * label, and back.
 */
export const novelsToLabelsRelations = relations(novelsToLabels, ({ one }) => ({
  novel: one(novelsTable, by(novelsToLabels.novelId, novelsTable.id)),
  label: one(labelsTable, by(novelsToLabels.labelId, labelsTable.id)),
}));

export const scenesLabelsRelations = relations(scenesLabelsTable, ({ one }) => ({
  scene: one(scenesTable, by(scenesLabelsTable.sceneId, scenesTable.id)),
  label: one(labelsTable, by(scenesLabelsTable.labelId, labelsTable.id)),
}));

// The lore

export const loreGroupsRelations = relations(loreGroupsTable, ({ one }) => ({
  novel: one(novelsTable, by(loreGroupsTable.novelId, novelsTable.id)),
  series: one(seriesTable, by(loreGroupsTable.seriesId, seriesTable.id)),
}));

/**
 * Named after the table because `loreEntriesRelations` is already the link table, and both names
 * end up in the one flat `databaseSchema`. For a link row (A, B), A finds it under
 * `loreEntriesRelations` and B under `loreEntriesRelationsRelated`, so all links of an entry are
 * the two lists together.
 */
export const loreEntriesTableRelations = relations(loreEntriesTable, ({ one, many }) => ({
  novel: one(novelsTable, by(loreEntriesTable.novelId, novelsTable.id)),
  series: one(seriesTable, by(loreEntriesTable.seriesId, seriesTable.id)),
  loreEntriesToLoreFields: many(loreEntriesToLoreFields),
  scenesToLoreEntries: many(scenesToLoreEntries),
  loreEntriesRelations: many(loreEntriesRelations, { relationName: 'related' }),
  loreEntriesRelationsRelated: many(loreEntriesRelations, { relationName: 'relatedTo' }),
}));

/**
 * `selectOptions` is the list to use for the options of a field. `loreFieldsToOptions` goes
 * through a link table that has no rows.
 */
export const loreFieldsRelations = relations(loreFieldsTable, ({ one, many }) => ({
  novel: one(novelsTable, by(loreFieldsTable.novelId, novelsTable.id)),
  series: one(seriesTable, by(loreFieldsTable.seriesId, seriesTable.id)),
  loreEntriesToLoreFields: many(loreEntriesToLoreFields),
  loreFieldsToOptions: many(loreFieldsToOptions),
  selectOptions: many(loreFieldSelectOptionsTable),
}));

export const loreFieldSelectOptionsRelations = relations(loreFieldSelectOptionsTable, ({ one, many }) => ({
  loreField: one(loreFieldsTable, by(loreFieldSelectOptionsTable.loreFieldId, loreFieldsTable.id)),
  loreFieldsToOptions: many(loreFieldsToOptions),
}));

/**
 * An entry's values carry only the id of their field, so a query that needs the field's name or
 * type must nest `loreField`.
 */
export const loreEntriesToLoreFieldsRelations = relations(loreEntriesToLoreFields, ({ one }) => ({
  loreEntry: one(loreEntriesTable, by(loreEntriesToLoreFields.loreEntryId, loreEntriesTable.id)),
  loreField: one(loreFieldsTable, by(loreEntriesToLoreFields.loreFieldId, loreFieldsTable.id)),
}));

/**
 * Both sides point to the same table, so the names decide which column a list joins on: 'related'
 * uses `loreEntryId`, 'relatedTo' uses `relatedId`. They must equal the names in
 * `loreEntriesTableRelations`, or Drizzle cannot pair the sides.
 */
export const loreEntriesRelationsRelations = relations(loreEntriesRelations, ({ one }) => ({
  loreEntry: one(loreEntriesTable, {
    relationName: 'related',
    ...by(loreEntriesRelations.loreEntryId, loreEntriesTable.id),
  }),
  relatedEntry: one(loreEntriesTable, {
    relationName: 'relatedTo',
    ...by(loreEntriesRelations.relatedId, loreEntriesTable.id),
  }),
}));

/**
 * The link has a `state` of its own, apart from that of the entry, so a query that filters by
 * state must choose which of the two it means.
 */
export const scenesToLoreEntriesRelations = relations(scenesToLoreEntries, ({ one }) => ({
  scene: one(scenesTable, by(scenesToLoreEntries.sceneId, scenesTable.id)),
  loreEntry: one(loreEntriesTable, by(scenesToLoreEntries.loreEntryId, loreEntriesTable.id)),
}));

export const loreFieldsToOptionsRelations = relations(loreFieldsToOptions, ({ one }) => ({
  loreField: one(loreFieldsTable, by(loreFieldsToOptions.loreFieldId, loreFieldsTable.id)),
  option: one(loreFieldSelectOptionsTable, by(loreFieldsToOptions.optionId, loreFieldSelectOptionsTable.id)),
}));

/**
 * `loreEntry` can be null although its type does not say so: Drizzle derives the type from the NOT
 * NULL column, but a mention can outlast its entry. `sourceId` has no relation, because its table
 * depends on `sourceType`.
 */
export const loreMatchesRelations = relations(loreMatchesTable, ({ one }) => ({
  scene: one(scenesTable, by(loreMatchesTable.sceneId, scenesTable.id)),
  loreEntry: one(loreEntriesTable, by(loreMatchesTable.loreEntryId, loreEntriesTable.id)),
}));

// Revisions, preferences and positions

export const sceneRevisionsRelations = relations(sceneRevisionsTable, ({ one }) => ({
  scene: one(scenesTable, by(sceneRevisionsTable.sceneId, scenesTable.id)),
  novel: one(novelsTable, by(sceneRevisionsTable.novelId, novelsTable.id)),
}));

/**
 * `sceneRevisionMap` is JSON, which a relation cannot join on, so the scene revisions it names
 * need a query of their own.
 */
export const novelRevisionsRelations = relations(novelRevisionsTable, ({ one }) => ({
  novel: one(novelsTable, by(novelRevisionsTable.novelId, novelsTable.id)),
}));

export const novelPreferencesRelations = relations(novelPreferencesTable, ({ one }) => ({
  novel: one(novelsTable, by(novelPreferencesTable.novelId, novelsTable.id)),
}));

/**
 * `scene` becomes null when the scene is deleted, while the position itself stays. `entryId` has
 * no relation, since `entryType` tells what kind of thing it names.
 */
export const novelViewPositionsRelations = relations(novelViewPositionsTable, ({ one }) => ({
  novel: one(novelsTable, by(novelViewPositionsTable.novelId, novelsTable.id)),
  scene: one(scenesTable, by(novelViewPositionsTable.sceneId, scenesTable.id)),
}));

// Prompts

export const promptLibraryRelations = relations(promptLibraryTable, ({ many }) => ({
  messages: many(promptLibraryMessagesTable),
  inputs: many(promptLibraryInputsTable),
  dependencies: many(promptLibraryDependenciesTable, { relationName: 'promptDependencies' }),
  dependents: many(promptLibraryDependenciesTable, { relationName: 'promptDependents' }),
  prompts: many(promptsTable),
}));

/**
 * Here `prompt` is a prompt of the library; in `promptInputsRelations` the same name means one of
 * the writer's.
 */
export const promptLibraryInputsRelations = relations(promptLibraryInputsTable, ({ one }) => ({
  prompt: one(promptLibraryTable, by(promptLibraryInputsTable.promptLibraryId, promptLibraryTable.id)),
}));

export const promptLibraryMessagesRelations = relations(promptLibraryMessagesTable, ({ one }) => ({
  prompt: one(promptLibraryTable, by(promptLibraryMessagesTable.promptLibraryId, promptLibraryTable.id)),
}));

/**
 * Two links lead to the same table, so each needs a name. For a row in which A depends on B, A
 * finds it under `dependencies` and reads B from `dependency`; B finds it under `dependents` and
 * reads A from `prompt`.
 */
export const promptLibraryDependenciesRelations = relations(promptLibraryDependenciesTable, ({ one }) => ({
  prompt: one(promptLibraryTable, {
    relationName: 'promptDependencies',
    ...by(promptLibraryDependenciesTable.promptLibraryId, promptLibraryTable.id),
  }),
  dependency: one(promptLibraryTable, {
    relationName: 'promptDependents',
    ...by(promptLibraryDependenciesTable.dependencyPromptLibraryId, promptLibraryTable.id),
  }),
}));

/**
 * `libraryPrompt` is null for a prompt without a link to the library. Otherwise it is the library
 * row as it is now, whose `version` can differ from the prompt's `libraryPromptVersion`.
 */
export const promptsRelations = relations(promptsTable, ({ one, many }) => ({
  messages: many(promptMessagesTable),
  inputs: many(promptInputsTable),
  models: many(promptModelsTable),
  libraryPrompt: one(promptLibraryTable, by(promptsTable.libraryPromptId, promptLibraryTable.id)),
}));

export const promptInputsRelations = relations(promptInputsTable, ({ one }) => ({
  prompt: one(promptsTable, by(promptInputsTable.promptId, promptsTable.id)),
}));

export const promptMessagesRelations = relations(promptMessagesTable, ({ one }) => ({
  prompt: one(promptsTable, by(promptMessagesTable.promptId, promptsTable.id)),
}));

/**
 * Providers have no list that leads back, so the prompts that use a provider must be found by a
 * query on `connectionId`.
 */
export const promptModelsRelations = relations(promptModelsTable, ({ one }) => ({
  prompt: one(promptsTable, by(promptModelsTable.promptId, promptsTable.id)),
  connection: one(llmProvidersTable, by(promptModelsTable.connectionId, llmProvidersTable.id)),
}));

// The story chat

export const chatConversationsRelations = relations(chatConversationsTable, ({ one, many }) => ({
  novel: one(novelsTable, by(chatConversationsTable.novelId, novelsTable.id)),
  characterLoreEntry: one(
    loreEntriesTable,
    by(chatConversationsTable.characterLoreEntryId, loreEntriesTable.id),
  ),
  providerConnection: one(
    llmProvidersTable,
    by(chatConversationsTable.providerConnectionId, llmProvidersTable.id),
  ),
  branches: many(chatBranchesTable),
  messages: many(chatMessagesTable),
}));

/**
 * Branches and messages are linked twice: by the messages in a branch and by the message where it
 * was forked. The names keep the two apart. No list pairs with 'forks' or with `parentBranch`, so
 * child branches must be queried by their own columns. A list of children added here would need a
 * `relationName`, as both its ends are this table.
 */
export const chatBranchesRelations = relations(chatBranchesTable, ({ one, many }) => ({
  conversation: one(chatConversationsTable, by(chatBranchesTable.conversationId, chatConversationsTable.id)),
  parentBranch: one(chatBranchesTable, by(chatBranchesTable.parentBranchId, chatBranchesTable.id)),
  forkedFromMessage: one(chatMessagesTable, {
    relationName: 'forks',
    ...by(chatBranchesTable.forkedFromMessageId, chatMessagesTable.id),
  }),
  messages: many(chatMessagesTable, { relationName: 'branchMessages' }),
  toolInvocations: many(chatToolInvocationsTable),
}));

/**
 * 'branchMessages' must stay equal to the name of the `messages` list in `chatBranchesRelations`.
 * The link to the conversation needs no name, because it is the only one between those two tables.
 */
export const chatMessagesRelations = relations(chatMessagesTable, ({ one, many }) => ({
  conversation: one(chatConversationsTable, by(chatMessagesTable.conversationId, chatConversationsTable.id)),
  branch: one(chatBranchesTable, {
    relationName: 'branchMessages',
    ...by(chatMessagesTable.branchId, chatBranchesTable.id),
  }),
  attachments: many(chatMessageAttachmentsTable),
  toolInvocations: many(chatToolInvocationsTable),
}));

export const chatMessageAttachmentsRelations = relations(chatMessageAttachmentsTable, ({ one }) => ({
  message: one(chatMessagesTable, by(chatMessageAttachmentsTable.messageId, chatMessagesTable.id)),
}));

/**
 * An invocation is listed under both its message and its branch. Its conversation is reached
 * through either of them.
 */
export const chatToolInvocationsRelations = relations(chatToolInvocationsTable, ({ one }) => ({
  message: one(chatMessagesTable, by(chatToolInvocationsTable.messageId, chatMessagesTable.id)),
  branch: one(chatBranchesTable, by(chatToolInvocationsTable.branchId, chatBranchesTable.id)),
}));

// Writing checks

export const sceneTextChecksRelations = relations(sceneTextChecksTable, ({ one }) => ({
  scene: one(scenesTable, by(sceneTextChecksTable.sceneId, scenesTable.id)),
}));

/**
 * Only the scene has a list that leads back here. To find the ignored findings of a whole novel,
 * query this table by `novelId`.
 */
export const ignoredGrammarOccurrencesRelations = relations(ignoredGrammarOccurrencesTable, ({ one }) => ({
  scene: one(scenesTable, by(ignoredGrammarOccurrencesTable.sceneId, scenesTable.id)),
  novel: one(novelsTable, by(ignoredGrammarOccurrencesTable.novelId, novelsTable.id)),
}));
