import { type AnyColumn, and, eq, exists, inArray } from 'drizzle-orm';
import type { Connection } from '../storage/database';
import { loreEntriesTable, scenesTable, scenesToLoreEntries } from '../storage/schema';

/** Shows the links between scenes and entries again after a scene or an entry was restored. Both must be active. */
export function showLinks(
  connection: Connection,
  returned: { entryId: string } | { sceneIds: string[] },
): void {
  const { sceneId, loreEntryId } = scenesToLoreEntries;
  const isActive = (table: typeof scenesTable | typeof loreEntriesTable, id: AnyColumn) => {
    const condition = and(eq(table.id, id), eq(table.state, 'active'));
    return exists(connection.select().from(table).where(condition));
  };
  const links =
    'entryId' in returned ? eq(loreEntryId, returned.entryId) : inArray(sceneId, returned.sceneIds);
  connection
    .update(scenesToLoreEntries)
    .set({ state: 'active' })
    .where(and(links, isActive(scenesTable, sceneId), isActive(loreEntriesTable, loreEntryId)))
    .run();
}
