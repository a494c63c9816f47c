import { inArray } from 'drizzle-orm';
import type { Connection } from '../storage/database';
import type { llmProvidersTable, loreEntriesTable, novelsTable, scenesTable } from '../storage/schema';

/** Those of the ids under which a row still stands, whatever its state. */
export function existing(
  connection: Connection,
  table: typeof novelsTable | typeof scenesTable | typeof loreEntriesTable | typeof llmProvidersTable,
  ids: string[],
): Set<string> {
  const rows = connection.select({ id: table.id }).from(table).where(inArray(table.id, ids)).all();
  return new Set(rows.map(({ id }) => id));
}
