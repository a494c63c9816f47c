/*
 * Ties the tables of the chats to their record and input schemas and bundles one model for each
 * into a single object on one database. Callers build that object once they have a database and
 * hand it on; `readBranchTree` then draws on two of its models to put together the tree of a
 * conversation.
 */
import {
  ChatBranch,
  ChatBranchInput,
  ChatMessage,
  ChatMessageAttachment,
  ChatMessageAttachmentInput,
  ChatMessageInput,
  ChatToolInvocation,
  ChatToolInvocationInput,
} from '#shared/records/chat';
import type { Database } from '../storage/database';
import {
  chatBranchesTable,
  chatMessageAttachmentsTable,
  chatMessagesTable,
  chatToolInvocationsTable,
} from '../storage/schema';
import { BranchTree } from './branch-tree';
import { ChatConversationsModel } from './conversations';
import { storedRows } from './stored-rows';

const ChatBranchesModel = storedRows({
  table: chatBranchesTable,
  record: ChatBranch,
  input: ChatBranchInput,
  name: 'chat branch',
});

/** All messages of the chats. `BranchTree` finds out which of them a branch shows. */
const ChatMessagesModel = storedRows({
  table: chatMessagesTable,
  record: ChatMessage,
  input: ChatMessageInput,
  name: 'chat message',
});

/** The attachments of messages, each as it was when its message was sent. */
const ChatAttachmentsModel = storedRows({
  table: chatMessageAttachmentsTable,
  record: ChatMessageAttachment,
  input: ChatMessageAttachmentInput,
  name: 'chat attachment',
});

/**
 * Built by storedRows, unlike the class of the same name in tool-invocations.ts: this one lists in
 * order of creation and has `deleteMany`, but no `listFor`.
 */
const ChatToolInvocationsModel = storedRows({
  table: chatToolInvocationsTable,
  record: ChatToolInvocation,
  input: ChatToolInvocationInput,
  name: 'chat tool invocation',
});

/**
 * Derived from the builder, so a model added there appears in this type as well.
 */
export type ChatStores = ReturnType<typeof buildChatStores>;

export function buildChatStores(db: Database) {
  return {
    conversationsModel: new ChatConversationsModel(db),
    branchesModel: new ChatBranchesModel(db),
    messagesModel: new ChatMessagesModel(db),
    attachmentsModel: new ChatAttachmentsModel(db),
    toolInvocationsModel: new ChatToolInvocationsModel(db),
  };
}

/**
 * Loads the branches and messages of the whole conversation, not of one branch. Each call reads
 * them anew, so a tree does not show later writes.
 */
export function readBranchTree(stores: ChatStores, conversationId: string): BranchTree {
  return new BranchTree(
    stores.branchesModel.list({ conversationId }).data,
    stores.messagesModel.list({ conversationId }).data,
  );
}
