/*
 * Declares the tables of two search indexes, one for the texts of scenes and one for the texts of
 * many kinds of record, each with a table for the state of the index. A document keeps its text
 * beside a hash of the content, and a unique constraint decides which document a later write has
 * to replace. Foreign keys delete documents together with their parents; in the entity table these
 * keys may be null, and each one that is set can remove the row.
 */
import { integer, primaryKey, sqliteTable, text, unique } from 'drizzle-orm/sqlite-core';
import type {
  EntitySearchDocumentKind,
  EntitySearchScope,
  NovelSearchScope,
  SearchIndexMetaStatus,
} from '#shared/records/search';
import { chatBranchesTable, chatConversationsTable, chatMessagesTable } from './chat';
import { timeColumn } from './columns';
import { loreFieldsTable } from './lore';
import { novelColumn, novelsTable, sceneColumn } from './story';

/** The state of a search index: a single row with the id 1. */
const indexState = () => ({
  id: integer('id').primaryKey(),
  version: integer('version').notNull(),
  status: text('status').$type<SearchIndexMetaStatus>().notNull(),
  lastCompletedAt: text('last_completed_at'),
  updatedAt: timeColumn('updated_at'),
});

/**
 * A scene has at most one document per scope, so a second insert for the same pair fails unless it
 * is written as an update. The novel is stored as well, although the scene leads to it through
 * chapter and act, so that documents can be selected by novel without those joins.
 */
export const novelSearchDocumentsTable = sqliteTable(
  'novel_search_documents',
  {
    id: integer('id').primaryKey({ autoIncrement: true }),
    novelId: novelColumn(),
    sceneId: sceneColumn(),
    scope: text('scope').$type<NovelSearchScope>().notNull(),
    text: text('text').notNull(),
    contentHash: text('content_hash').notNull(),
    updatedAt: timeColumn('updated_at'),
  },
  (table) => [unique('sceneScopeUnique').on(table.sceneId, table.scope)],
);

/** Novels whose mentions and search index still have to follow a change, with one row for each such change. */
export const unfinishedSearchesTable = sqliteTable(
  'unfinished_searches',
  {
    novelId: novelColumn(),
    cause: text('cause').notNull(),
  },
  (table) => [primaryKey({ columns: [table.novelId, table.cause] })],
);

/**
 * Nothing in the columns limits the table to one row, so code that writes here has to keep to the
 * id 1. SQLite also assigns 1 when the table is empty and no id is given.
 */
export const novelSearchIndexMetaTable = sqliteTable('novel_search_index_meta', indexState());

/** Triggers copy every change to the full-text table `entity_search_documents_fts`. */
export const entitySearchDocumentsTable = sqliteTable(
  'entity_search_documents',
  {
    id: integer('id').primaryKey({ autoIncrement: true }),
    documentKey: text('document_key').notNull(),
    kind: text('kind').$type<EntitySearchDocumentKind>().notNull(),
    scope: text('scope').$type<EntitySearchScope>().notNull(),
    entityId: text('entity_id').notNull(),
    novelId: text('novel_id').references(() => novelsTable.id, { onDelete: 'cascade' }),
    conversationId: text('conversation_id').references(() => chatConversationsTable.id, {
      onDelete: 'cascade',
    }),
    messageId: text('message_id').references(() => chatMessagesTable.id, { onDelete: 'cascade' }),
    branchId: text('branch_id').references(() => chatBranchesTable.id, { onDelete: 'cascade' }),
    loreFieldId: text('lore_field_id').references(() => loreFieldsTable.id, { onDelete: 'cascade' }),
    text: text('text').notNull(),
    contentHash: text('content_hash').notNull(),
    updatedAt: timeColumn('updated_at'),
  },
  (table) => [unique('documentKeyUnique').on(table.documentKey)],
);

export const entitySearchIndexMetaTable = sqliteTable('entity_search_index_meta', indexState());
