/*
 * Defines the tables of the chat: conversations hold branches, branches hold messages, and
 * messages hold attachments and tool invocations. Deletions cascade down this chain through the
 * foreign keys. Other links are plain ids without a foreign key, which the database neither checks
 * nor clears.
 */
import { sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type {
  ChatAttachmentRef,
  ChatAttachmentType,
  ChatConversationKind,
  ChatMessageMetadata,
  ChatMessageRole,
  ChatToolInvocationStatus,
} from '#shared/records/chat';
import { flagColumn, idColumn, jsonArrayColumn, jsonOrNullColumn, timestamps } from './columns';
import { loreEntriesTable } from './lore';
import { llmProvidersTable } from './models';
import { novelsTable } from './story';

/**
 * Deleting the novel deletes its conversations, while deleting the lore entry or the provider only
 * empties the link. As activeBranchId has no foreign key, a conversation can be inserted before
 * its first branch, which needs the conversation's row.
 */
export const chatConversationsTable = sqliteTable('chat_conversations', {
  id: idColumn(),
  novelId: text('novel_id').references(() => novelsTable.id, { onDelete: 'cascade' }),
  title: text('title').notNull(),
  userRenamed: flagColumn('user_renamed').notNull().default(false),
  kind: text('kind').$type<ChatConversationKind>().notNull().default('standard'),
  characterLoreEntryId: text('character_lore_entry_id').references(() => loreEntriesTable.id, {
    onDelete: 'set null',
  }),
  promptId: text('prompt_id'),
  providerConnectionId: text('provider_connection_id').references(() => llmProvidersTable.id, {
    onDelete: 'set null',
  }),
  modelId: text('model_id'),
  summary: text('summary'),
  activeBranchId: text('active_branch_id'),
  permanentAttachments: jsonArrayColumn<ChatAttachmentRef>('permanent_attachments').notNull().default([]),
  ...timestamps(),
});

/**
 * A function, so that each table gets a column builder of its own.
 */
const conversation = () =>
  text('conversation_id')
    .notNull()
    .references(() => chatConversationsTable.id, { onDelete: 'cascade' });

/**
 * A branch outlives its parent branch and the message it was forked from; the two ids then match
 * no row.
 */
export const chatBranchesTable = sqliteTable('chat_branches', {
  id: idColumn(),
  conversationId: conversation(),
  parentBranchId: text('parent_branch_id'),
  /** The message of the parent branch after which this branch continues. */
  forkedFromMessageId: text('forked_from_message_id'),
  title: text('title'),
  ...timestamps(),
});

const branch = () =>
  text('branch_id')
    .notNull()
    .references(() => chatBranchesTable.id, { onDelete: 'cascade' });

/**
 * The conversation is stored beside the branch, and the database checks each link separately. Code
 * that inserts a message must therefore pass the conversation to which the branch belongs.
 */
export const chatMessagesTable = sqliteTable('chat_messages', {
  id: idColumn(),
  conversationId: conversation(),
  branchId: branch(),
  role: text('role').$type<ChatMessageRole>().notNull(),
  content: text('content').notNull(),
  toolCallsJson: jsonOrNullColumn<unknown>('tool_calls_json'),
  metadataJson: jsonOrNullColumn<ChatMessageMetadata>('metadata_json'),
  /** True for an answer to a question that was edited since. */
  isStale: flagColumn('is_stale').notNull().default(false),
  ...timestamps(),
});

const message = () =>
  text('message_id')
    .notNull()
    .references(() => chatMessagesTable.id, { onDelete: 'cascade' });

/**
 * With no foreign key on entityId, an attachment and its snapshot remain when the entity is
 * deleted.
 */
export const chatMessageAttachmentsTable = sqliteTable('chat_message_attachments', {
  id: idColumn(),
  messageId: message(),
  type: text('type').$type<ChatAttachmentType>().notNull(),
  entityId: text('entity_id').notNull(),
  /** The entity as it was when the message was sent. */
  snapshotJson: jsonOrNullColumn<unknown>('snapshot_json'),
});

/**
 * An invocation is deleted with its message or its branch, whichever goes first. The status has no
 * default, so every insert must give one.
 */
export const chatToolInvocationsTable = sqliteTable('chat_tool_invocations', {
  id: idColumn(),
  messageId: message(),
  branchId: branch(),
  toolName: text('tool_name').notNull(),
  argsJson: jsonOrNullColumn<unknown>('args_json'),
  resultJson: jsonOrNullColumn<unknown>('result_json'),
  status: text('status').$type<ChatToolInvocationStatus>().notNull(),
  error: text('error'),
  ...timestamps(),
});
