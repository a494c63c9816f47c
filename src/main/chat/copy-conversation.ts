import { eq } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { ChatMessageMetadata } from '#shared/records/chat';
import type { Connection } from '../storage/database';
import {
  chatMessageAttachmentsTable as attachmentsTable,
  chatBranchesTable as branchesTable,
  chatConversationsTable as conversationsTable,
  generateUniqueString,
  chatToolInvocationsTable as invocationsTable,
  chatMessagesTable as messagesTable,
} from '../storage/schema';
import {
  buildCharacterConversationTitle,
  isCharacterConversation,
  validateCharacterConversationTarget,
} from './character-chats';
import { buildChatStores } from './stores';

/** The number of rows per insert statement. */
const BATCH_SIZE = 100;

/** Copies a chat with its branches, messages, attachments and tool invocations. Returns the id of the copy. */
export function copyConversation(connection: Connection, conversationId: string, copyId?: string): string {
  const source = readSource(connection, conversationId);
  const { conversation, branches, messages, attachments, invocations } = source;
  const newIds = new IdMap();
  newIds.add(conversationId, copyId);
  for (const { id } of [...branches, ...messages]) newIds.add(id);
  const nextTimestamps = createTimestamps();

  function copyRows<Table extends SQLiteTable, Row extends object>(
    table: Table,
    rows: Row[],
    place: (row: Row) => Partial<Table['$inferSelect']>,
  ) {
    const copied = rows.map((row) => ({
      ...row,
      id: generateUniqueString(),
      ...nextTimestamps(),
      ...place(row),
    }));
    for (let from = 0; from < copied.length; from += BATCH_SIZE) {
      connection
        .insert(table)
        .values(copied.slice(from, from + BATCH_SIZE))
        .run();
    }
  }

  const id = newIds.of(conversationId)!;
  copyRows(conversationsTable, [conversation], (row) => ({
    id,
    ...titleOfCopy(connection, row),
    activeBranchId: newIds.of(row.activeBranchId) ?? newIds.of(branches[0]?.id),
  }));
  copyRows(branchesTable, branches, (row) => ({
    id: newIds.of(row.id)!,
    conversationId: id,
    parentBranchId: newIds.of(row.parentBranchId),
    forkedFromMessageId: newIds.of(row.forkedFromMessageId),
  }));
  copyRows(messagesTable, messages, (row) => ({
    id: newIds.of(row.id)!,
    conversationId: id,
    branchId: newIds.of(row.branchId)!,
    metadataJson: newIds.mapReferences(row.metadataJson),
  }));
  copyRows(attachmentsTable, attachments, (row) => ({ messageId: newIds.of(row.messageId)! }));
  copyRows(invocationsTable, invocations, (row) => ({
    messageId: newIds.of(row.messageId)!,
    branchId: newIds.of(row.branchId)!,
  }));
  return id;
}

function readSource(connection: Connection, conversationId: string) {
  const conversation = connection
    .select()
    .from(conversationsTable)
    .where(eq(conversationsTable.id, conversationId))
    .get();
  if (!conversation) throw new Error('Chat conversation not found.');
  const stores = buildChatStores(connection);
  const messages = stores.messagesModel.list({ conversationId }).data;
  const ofMessages = { messageId: messages.map(({ id }) => id) };
  return {
    conversation,
    branches: stores.branchesModel.list({ conversationId }).data,
    messages,
    attachments: stores.attachmentsModel.list(ofMessages).data,
    invocations: stores.toolInvocationsModel.list(ofMessages).data,
  };
}

function titleOfCopy(connection: Connection, source: typeof conversationsTable.$inferSelect) {
  if (!isCharacterConversation(source)) return { title: `${source.title} (Copy)`, userRenamed: true };
  const { name } = validateCharacterConversationTarget(connection, source);
  return { title: buildCharacterConversationTitle(name), userRenamed: false };
}

/**
 * Rows are sorted by date. Each copied row is dated a millisecond after the one before it, so that their order stays.
 */
function createTimestamps() {
  let time = Date.now();
  return () => {
    const now = new Date(time++).toISOString();
    return { createdAt: now, updatedAt: now };
  };
}

/**
 * The new ids by the old ones. References within the chat lead to the copies; references to anything else become null.
 */
class IdMap {
  private readonly ids = new Map<string, string>();

  add(id: string, newId = generateUniqueString()): void {
    this.ids.set(id, newId);
  }

  of(id: string | null | undefined): string | null {
    return this.ids.get(id ?? '') ?? null;
  }

  mapReferences(metadata: ChatMessageMetadata | null = null): ChatMessageMetadata | null {
    const { edited, regeneration } = metadata ?? {};
    return (
      metadata && {
        ...metadata,
        edited: edited && { ...edited, sourceMessageId: this.of(edited.sourceMessageId) },
        regeneration: regeneration && {
          sourceAssistantMessageId: this.of(regeneration.sourceAssistantMessageId),
          sourceUserMessageId: this.of(regeneration.sourceUserMessageId),
        },
      }
    );
  }
}
