import { asc, eq, max, sql } from 'drizzle-orm';
import { dateAfter } from '../records/dates';
import type { Connection } from '../storage/database';
import type { chatBranchesTable, chatMessagesTable } from '../storage/schema';

type Table = typeof chatBranchesTable | typeof chatMessagesTable;

/** As it was said, also what was said within one millisecond. */
export function inOrder(table: Table) {
  return [asc(table.createdAt), asc(sql`${table}.rowid`)];
}

/** The date of what comes next in a chat. A clock that was set back puts nothing among what was said before. */
export function nextDate(connection: Connection, table: Table, conversationId: string): string {
  const newest = connection
    .select({ createdAt: max(table.createdAt) })
    .from(table)
    .where(eq(table.conversationId, conversationId))
    .get();
  return dateAfter(newest);
}
