/*
 * Reads and writes the stored tool calls of chat messages through one database connection. Input
 * and patches are parsed before they are written, and each row that comes back from the database
 * passes through `readInvocation`, so callers get checked records rather than raw rows.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { ChatToolInvocation, ChatToolInvocationInput, ChatToolInvocationPatch } from '#shared/records/chat';
import type { ListResult } from '#shared/records/common';
import { readRow } from '../records/listing';
import type { Connection } from '../storage/database';
import { chatToolInvocationsTable as invocationsTable } from '../storage/schema';

/** The tool calls that models made during their answers. */
export class ChatToolInvocationsModel {
  constructor(private readonly db: Connection) {}

  list(filter: { messageId?: string; branchId?: string } = {}): ListResult<ChatToolInvocation> {
    // Conditions that are undefined drop out. An empty id counts as missing, so a filter with no
    // usable id lists the whole table.
    const where = and(
      filter.messageId ? eq(invocationsTable.messageId, filter.messageId) : undefined,
      filter.branchId ? eq(invocationsTable.branchId, filter.branchId) : undefined,
    );
    const data = this.db.select().from(invocationsTable).where(where).all().map(readInvocation);
    return { data, total: data.length };
  }

  /**
   * The rows come in no set order, and messages without tool calls simply add none.
   */
  listFor(messageIds: string[]): ChatToolInvocation[] {
    const { messageId } = invocationsTable;
    return this.db
      .select()
      .from(invocationsTable)
      .where(inArray(messageId, messageIds))
      .all()
      .map(readInvocation);
  }

  create(data: ChatToolInvocationInput): ChatToolInvocation {
    const now = new Date().toISOString();
    // The dates are spread in last, so they win over any in the input. Both are equal on a new
    // row.
    const row = { ...ChatToolInvocationInput.parse(data), createdAt: now, updatedAt: now };
    return readInvocation(this.db.insert(invocationsTable).values(row).returning().get());
  }

  update(invocationId: string, patch: ChatToolInvocationPatch): ChatToolInvocation {
    const row = this.db
      .update(invocationsTable)
      .set({ ...ChatToolInvocationPatch.parse(patch), updatedAt: new Date().toISOString() })
      .where(eq(invocationsTable.id, invocationId))
      .returning()
      .get();
    // An update that matches no row returns nothing instead of failing, so an unknown id is
    // noticed only here.
    if (!row) throw new Error('Chat tool invocation not found.');
    return readInvocation(row);
  }
}

const readInvocation = (row: unknown) => readRow(ChatToolInvocation, 'chat tool invocation', row);
