/*
 * Stores, lists, changes and deletes the branch records of the chats. Input for new and changed
 * branches is parsed with the shared schemas before it is written, and rows that come back go
 * through `readBranch`, so callers get records and not raw rows.
 */
import { eq, inArray } from 'drizzle-orm';
import { ChatBranch, ChatBranchInput, ChatBranchPatch } from '#shared/records/chat';
import type { ListResult } from '#shared/records/common';
import { readRow } from '../records/listing';
import type { Connection } from '../storage/database';
import { chatBranchesTable as branchesTable } from '../storage/schema';
import { byCreation, nextCreationDate } from './creation-order';

const { id, conversationId } = branchesTable;

/** The branches of the chats, oldest first. */
export class ChatBranchesModel {
  constructor(private readonly db: Connection) {}

  /**
   * Without a conversation id, or with an empty one, the branches of all chats are listed.
   */
  list(filter: { conversationId?: string } = {}): ListResult<ChatBranch> {
    const data = this.db
      .select()
      .from(branchesTable)
      .where(filter.conversationId ? eq(conversationId, filter.conversationId) : undefined)
      .orderBy(...byCreation(branchesTable))
      .all()
      .map(readBranch);
    return { data, total: data.length };
  }

  getOne(branchId: string): ChatBranch | null {
    const row = this.db.select().from(branchesTable).where(eq(id, branchId)).get();
    return row ? readBranch(row) : null;
  }

  create(data: ChatBranchInput): ChatBranch {
    const input = ChatBranchInput.parse(data);
    // The creation date is worked out for this chat and not read from the clock here, because the
    // listing order rests on it.
    const now = nextCreationDate(this.db, branchesTable, input.conversationId);
    const row = { ...input, createdAt: now, updatedAt: now };
    return readBranch(this.db.insert(branchesTable).values(row).returning().get());
  }

  update(branchId: string, patch: ChatBranchPatch): ChatBranch {
    const row = this.db
      .update(branchesTable)
      .set({ ...ChatBranchPatch.parse(patch), updatedAt: new Date().toISOString() })
      .where(eq(id, branchId))
      .returning()
      .get();
    // An unknown id matches no row, so the update returns nothing and ends here.
    if (!row) throw new Error('Chat branch not found.');
    return readBranch(row);
  }

  /**
   * Returns the branches that were really deleted; ids without a row are simply absent.
   */
  deleteMany(branchIds: string[]): ChatBranch[] {
    if (branchIds.length === 0) return [];
    return this.db.delete(branchesTable).where(inArray(id, branchIds)).returning().all().map(readBranch);
  }
}

const readBranch = (row: unknown) => readRow(ChatBranch, 'chat branch', row);
