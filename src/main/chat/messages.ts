/*
 * Reads and writes the chat messages table over one database connection. Input to `create` and
 * `update` is parsed before it is stored, and the rows that come back pass through `readMessage`,
 * so callers receive records instead of raw rows. The queries run synchronously. Nothing is cached
 * here, so each call sees the current state of the table.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { ChatMessage, ChatMessageInput, ChatMessagePatch } from '#shared/records/chat';
import type { ListResult } from '#shared/records/common';
import { readRow } from '../records/listing';
import type { Connection } from '../storage/database';
import { chatMessagesTable as messagesTable } from '../storage/schema';
import { byCreation, nextCreationDate } from './creation-order';

const { id, conversationId, branchId } = messagesTable;

/** The messages of the chats, oldest first. `BranchTree` finds out which of them a branch shows. */
export class ChatMessagesModel {
  constructor(private readonly db: Connection) {}

  list(filter: { conversationId?: string; branchId?: string } = {}): ListResult<ChatMessage> {
    // Drizzle's `and` drops undefined conditions. Without a filter the whole table is listed, and
    // an empty id counts as no filter.
    const where = and(
      filter.conversationId ? eq(conversationId, filter.conversationId) : undefined,
      filter.branchId ? eq(branchId, filter.branchId) : undefined,
    );
    const data = this.db
      .select()
      .from(messagesTable)
      .where(where)
      .orderBy(...byCreation(messagesTable))
      .all()
      .map(readMessage);
    return { data, total: data.length };
  }

  getOne(messageId: string): ChatMessage | null {
    const row = this.db.select().from(messagesTable).where(eq(id, messageId)).get();
    return row ? readMessage(row) : null;
  }

  create(data: ChatMessageInput): ChatMessage {
    const input = ChatMessageInput.parse(data);
    // The date is worked out for the conversation, not the branch, and must be known before the
    // insert.
    const now = nextCreationDate(this.db, messagesTable, input.conversationId);
    const row = { ...input, createdAt: now, updatedAt: now };
    return readMessage(this.db.insert(messagesTable).values(row).returning().get());
  }

  update(messageId: string, patch: ChatMessagePatch): ChatMessage {
    // `updatedAt` follows the spread, so the current time wins over anything in the patch.
    const row = this.db
      .update(messagesTable)
      .set({ ...ChatMessagePatch.parse(patch), updatedAt: new Date().toISOString() })
      .where(eq(id, messageId))
      .returning()
      .get();
    if (!row) throw new Error('Chat message not found.');
    return readMessage(row);
  }

  deleteMany(messageIds: string[]): ChatMessage[] {
    // An empty list ends here without a query. Otherwise the deleted rows are returned, and ids
    // that match no row are simply absent from the result.
    if (messageIds.length === 0) return [];
    return this.db.delete(messagesTable).where(inArray(id, messageIds)).returning().all().map(readMessage);
  }
}

const readMessage = (row: unknown) => readRow(ChatMessage, 'chat message', row);
