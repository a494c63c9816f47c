import { asc, eq, max, sql } from 'drizzle-orm';
import { dateAfter } from '../records/dates';
import type { Connection } from '../storage/database';
import type { chatBranchesTable, chatMessagesTable } from '../storage/schema';

type Table = typeof chatBranchesTable | typeof chatMessagesTable;

/** Sorts by date, and rows of the same millisecond by insertion. */
export function byCreation(table: Table) {
  return [asc(table.createdAt), asc(sql`${table}.rowid`)];
}

/** The date for a new row of a chat. It is always later than the newest one, even if the clock was set back. */
export function nextCreationDate(connection: Connection, table: Table, conversationId: string): string {
  const newest = connection
    .select({ createdAt: max(table.createdAt) })
    .from(table)
    .where(eq(table.conversationId, conversationId))
    .get();
  return dateAfter(newest);
}
