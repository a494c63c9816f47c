import { relations } from 'drizzle-orm';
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

// Series, novels and structure

export const seriesRelations = relations(seriesTable, ({ many }) => ({
  novels: many(novelsTable),
  loreGroups: many(loreGroupsTable),
  loreEntries: many(loreEntriesTable),
  loreFields: many(loreFieldsTable),
}));

export const novelsRelations = relations(novelsTable, ({ one, many }) => ({
  series: one(seriesTable, { fields: [novelsTable.seriesId], references: [seriesTable.id] }),
  novelsToLabels: many(novelsToLabels),
  acts: many(actsTable),
  loreGroups: many(loreGroupsTable),
  loreEntries: many(loreEntriesTable),
  loreFields: many(loreFieldsTable),
  notes: many(notesTable),
  chatConversations: many(chatConversationsTable),
  novelRevisions: many(novelRevisionsTable),
  viewPosition: one(novelViewPositionsTable, {
    fields: [novelsTable.id],
    references: [novelViewPositionsTable.novelId],
  }),
  preferences: one(novelPreferencesTable, {
    fields: [novelsTable.id],
    references: [novelPreferencesTable.novelId],
  }),
}));

export const actsRelations = relations(actsTable, ({ one, many }) => ({
  novel: one(novelsTable, { fields: [actsTable.novelId], references: [novelsTable.id] }),
  chapters: many(chaptersTable),
}));

export const chaptersRelations = relations(chaptersTable, ({ one, many }) => ({
  act: one(actsTable, { fields: [chaptersTable.actId], references: [actsTable.id] }),
  scenes: many(scenesTable),
}));

export const scenesRelations = relations(scenesTable, ({ one, many }) => ({
  chapter: one(chaptersTable, { fields: [scenesTable.chapterId], references: [chaptersTable.id] }),
  scenesLabels: many(scenesLabelsTable),
  scenesToLoreEntries: many(scenesToLoreEntries),
  loreMatches: many(loreMatchesTable),
  sceneRevisions: many(sceneRevisionsTable),
  ignoredGrammarOccurrences: many(ignoredGrammarOccurrencesTable),
  textCheck: one(sceneTextChecksTable, {
    fields: [scenesTable.id],
    references: [sceneTextChecksTable.sceneId],
  }),
}));

export const notesRelations = relations(notesTable, ({ one }) => ({
  novel: one(novelsTable, { fields: [notesTable.novelId], references: [novelsTable.id] }),
}));

// Labels

export const labelsRelations = relations(labelsTable, ({ many }) => ({
  novelsToLabels: many(novelsToLabels),
  scenesLabels: many(scenesLabelsTable),
}));

export const novelsToLabelsRelations = relations(novelsToLabels, ({ one }) => ({
  novel: one(novelsTable, { fields: [novelsToLabels.novelId], references: [novelsTable.id] }),
  label: one(labelsTable, { fields: [novelsToLabels.labelId], references: [labelsTable.id] }),
}));

export const scenesLabelsRelations = relations(scenesLabelsTable, ({ one }) => ({
  scene: one(scenesTable, { fields: [scenesLabelsTable.sceneId], references: [scenesTable.id] }),
  label: one(labelsTable, { fields: [scenesLabelsTable.labelId], references: [labelsTable.id] }),
}));

// The codex

export const loreGroupsRelations = relations(loreGroupsTable, ({ one }) => ({
  novel: one(novelsTable, { fields: [loreGroupsTable.novelId], references: [novelsTable.id] }),
  series: one(seriesTable, { fields: [loreGroupsTable.seriesId], references: [seriesTable.id] }),
}));

export const loreEntriesTableRelations = relations(loreEntriesTable, ({ one, many }) => ({
  novel: one(novelsTable, { fields: [loreEntriesTable.novelId], references: [novelsTable.id] }),
  series: one(seriesTable, { fields: [loreEntriesTable.seriesId], references: [seriesTable.id] }),
  loreEntriesToLoreFields: many(loreEntriesToLoreFields),
  scenesToLoreEntries: many(scenesToLoreEntries),
  loreEntriesRelations: many(loreEntriesRelations, { relationName: 'related' }),
  loreEntriesRelationsRelated: many(loreEntriesRelations, { relationName: 'relatedTo' }),
}));

export const loreFieldsRelations = relations(loreFieldsTable, ({ one, many }) => ({
  novel: one(novelsTable, { fields: [loreFieldsTable.novelId], references: [novelsTable.id] }),
  series: one(seriesTable, { fields: [loreFieldsTable.seriesId], references: [seriesTable.id] }),
  loreEntriesToLoreFields: many(loreEntriesToLoreFields),
  loreFieldsToOptions: many(loreFieldsToOptions),
  selectOptions: many(loreFieldSelectOptionsTable),
}));

export const loreFieldSelectOptionsRelations = relations(loreFieldSelectOptionsTable, ({ one, many }) => ({
  loreField: one(loreFieldsTable, {
    fields: [loreFieldSelectOptionsTable.loreFieldId],
    references: [loreFieldsTable.id],
  }),
  loreFieldsToOptions: many(loreFieldsToOptions),
}));

export const loreEntriesToLoreFieldsRelations = relations(loreEntriesToLoreFields, ({ one }) => ({
  loreEntry: one(loreEntriesTable, {
    fields: [loreEntriesToLoreFields.loreEntryId],
    references: [loreEntriesTable.id],
  }),
  loreField: one(loreFieldsTable, {
    fields: [loreEntriesToLoreFields.loreFieldId],
    references: [loreFieldsTable.id],
  }),
}));

export const loreEntriesRelationsRelations = relations(loreEntriesRelations, ({ one }) => ({
  loreEntry: one(loreEntriesTable, {
    relationName: 'related',
    fields: [loreEntriesRelations.loreEntryId],
    references: [loreEntriesTable.id],
  }),
  relatedEntry: one(loreEntriesTable, {
    relationName: 'relatedTo',
    fields: [loreEntriesRelations.relatedId],
    references: [loreEntriesTable.id],
  }),
}));

export const scenesToLoreEntriesRelations = relations(scenesToLoreEntries, ({ one }) => ({
  scene: one(scenesTable, { fields: [scenesToLoreEntries.sceneId], references: [scenesTable.id] }),
  loreEntry: one(loreEntriesTable, {
    fields: [scenesToLoreEntries.loreEntryId],
    references: [loreEntriesTable.id],
  }),
}));

export const loreFieldsToOptionsRelations = relations(loreFieldsToOptions, ({ one }) => ({
  loreField: one(loreFieldsTable, {
    fields: [loreFieldsToOptions.loreFieldId],
    references: [loreFieldsTable.id],
  }),
  option: one(loreFieldSelectOptionsTable, {
    fields: [loreFieldsToOptions.optionId],
    references: [loreFieldSelectOptionsTable.id],
  }),
}));

export const loreMatchesRelations = relations(loreMatchesTable, ({ one }) => ({
  scene: one(scenesTable, { fields: [loreMatchesTable.sceneId], references: [scenesTable.id] }),
  loreEntry: one(loreEntriesTable, {
    fields: [loreMatchesTable.loreEntryId],
    references: [loreEntriesTable.id],
  }),
}));

// Revisions, preferences and positions

export const sceneRevisionsRelations = relations(sceneRevisionsTable, ({ one }) => ({
  scene: one(scenesTable, { fields: [sceneRevisionsTable.sceneId], references: [scenesTable.id] }),
  novel: one(novelsTable, { fields: [sceneRevisionsTable.novelId], references: [novelsTable.id] }),
}));

export const novelRevisionsRelations = relations(novelRevisionsTable, ({ one }) => ({
  novel: one(novelsTable, { fields: [novelRevisionsTable.novelId], references: [novelsTable.id] }),
}));

export const novelPreferencesRelations = relations(novelPreferencesTable, ({ one }) => ({
  novel: one(novelsTable, { fields: [novelPreferencesTable.novelId], references: [novelsTable.id] }),
}));

export const novelViewPositionsRelations = relations(novelViewPositionsTable, ({ one }) => ({
  novel: one(novelsTable, { fields: [novelViewPositionsTable.novelId], references: [novelsTable.id] }),
  scene: one(scenesTable, { fields: [novelViewPositionsTable.sceneId], references: [scenesTable.id] }),
}));

// Prompts

export const promptLibraryRelations = relations(promptLibraryTable, ({ many }) => ({
  messages: many(promptLibraryMessagesTable),
  inputs: many(promptLibraryInputsTable),
  dependencies: many(promptLibraryDependenciesTable, { relationName: 'promptDependencies' }),
  dependents: many(promptLibraryDependenciesTable, { relationName: 'promptDependents' }),
  prompts: many(promptsTable),
}));

export const promptLibraryInputsRelations = relations(promptLibraryInputsTable, ({ one }) => ({
  prompt: one(promptLibraryTable, {
    fields: [promptLibraryInputsTable.promptLibraryId],
    references: [promptLibraryTable.id],
  }),
}));

export const promptLibraryMessagesRelations = relations(promptLibraryMessagesTable, ({ one }) => ({
  prompt: one(promptLibraryTable, {
    fields: [promptLibraryMessagesTable.promptLibraryId],
    references: [promptLibraryTable.id],
  }),
}));

export const promptLibraryDependenciesRelations = relations(promptLibraryDependenciesTable, ({ one }) => ({
  prompt: one(promptLibraryTable, {
    relationName: 'promptDependencies',
    fields: [promptLibraryDependenciesTable.promptLibraryId],
    references: [promptLibraryTable.id],
  }),
  dependency: one(promptLibraryTable, {
    relationName: 'promptDependents',
    fields: [promptLibraryDependenciesTable.dependencyPromptLibraryId],
    references: [promptLibraryTable.id],
  }),
}));

export const promptsRelations = relations(promptsTable, ({ one, many }) => ({
  messages: many(promptMessagesTable),
  inputs: many(promptInputsTable),
  models: many(promptModelsTable),
  libraryPrompt: one(promptLibraryTable, {
    fields: [promptsTable.libraryPromptId],
    references: [promptLibraryTable.id],
  }),
}));

export const promptInputsRelations = relations(promptInputsTable, ({ one }) => ({
  prompt: one(promptsTable, { fields: [promptInputsTable.promptId], references: [promptsTable.id] }),
}));

export const promptMessagesRelations = relations(promptMessagesTable, ({ one }) => ({
  prompt: one(promptsTable, { fields: [promptMessagesTable.promptId], references: [promptsTable.id] }),
}));

export const promptModelsRelations = relations(promptModelsTable, ({ one }) => ({
  prompt: one(promptsTable, { fields: [promptModelsTable.promptId], references: [promptsTable.id] }),
  connection: one(llmProvidersTable, {
    fields: [promptModelsTable.connectionId],
    references: [llmProvidersTable.id],
  }),
}));

// The story chat

export const chatConversationsRelations = relations(chatConversationsTable, ({ one, many }) => ({
  novel: one(novelsTable, { fields: [chatConversationsTable.novelId], references: [novelsTable.id] }),
  characterLoreEntry: one(loreEntriesTable, {
    fields: [chatConversationsTable.characterLoreEntryId],
    references: [loreEntriesTable.id],
  }),
  providerConnection: one(llmProvidersTable, {
    fields: [chatConversationsTable.providerConnectionId],
    references: [llmProvidersTable.id],
  }),
  branches: many(chatBranchesTable),
  messages: many(chatMessagesTable),
}));

export const chatBranchesRelations = relations(chatBranchesTable, ({ one, many }) => ({
  conversation: one(chatConversationsTable, {
    fields: [chatBranchesTable.conversationId],
    references: [chatConversationsTable.id],
  }),
  parentBranch: one(chatBranchesTable, {
    fields: [chatBranchesTable.parentBranchId],
    references: [chatBranchesTable.id],
  }),
  forkedFromMessage: one(chatMessagesTable, {
    relationName: 'forks',
    fields: [chatBranchesTable.forkedFromMessageId],
    references: [chatMessagesTable.id],
  }),
  messages: many(chatMessagesTable, { relationName: 'branchMessages' }),
  toolInvocations: many(chatToolInvocationsTable),
}));

export const chatMessagesRelations = relations(chatMessagesTable, ({ one, many }) => ({
  conversation: one(chatConversationsTable, {
    fields: [chatMessagesTable.conversationId],
    references: [chatConversationsTable.id],
  }),
  branch: one(chatBranchesTable, {
    relationName: 'branchMessages',
    fields: [chatMessagesTable.branchId],
    references: [chatBranchesTable.id],
  }),
  attachments: many(chatMessageAttachmentsTable),
  toolInvocations: many(chatToolInvocationsTable),
}));

export const chatMessageAttachmentsRelations = relations(chatMessageAttachmentsTable, ({ one }) => ({
  message: one(chatMessagesTable, {
    fields: [chatMessageAttachmentsTable.messageId],
    references: [chatMessagesTable.id],
  }),
}));

export const chatToolInvocationsRelations = relations(chatToolInvocationsTable, ({ one }) => ({
  message: one(chatMessagesTable, {
    fields: [chatToolInvocationsTable.messageId],
    references: [chatMessagesTable.id],
  }),
  branch: one(chatBranchesTable, {
    fields: [chatToolInvocationsTable.branchId],
    references: [chatBranchesTable.id],
  }),
}));

// Writing checks

export const sceneTextChecksRelations = relations(sceneTextChecksTable, ({ one }) => ({
  scene: one(scenesTable, { fields: [sceneTextChecksTable.sceneId], references: [scenesTable.id] }),
}));

export const ignoredGrammarOccurrencesRelations = relations(ignoredGrammarOccurrencesTable, ({ one }) => ({
  scene: one(scenesTable, { fields: [ignoredGrammarOccurrencesTable.sceneId], references: [scenesTable.id] }),
  novel: one(novelsTable, { fields: [ignoredGrammarOccurrencesTable.novelId], references: [novelsTable.id] }),
}));
