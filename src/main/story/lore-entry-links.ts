import { and, eq, inArray } from 'drizzle-orm';
import type { Connection } from '../storage/database';
import { loreEntriesTable, scenesTable, scenesToLoreEntries } from '../storage/schema';

/** Links show while the writer sees the scene and the entry is in use. Call it when one of them is back. */
export function showLinks(
  connection: Connection,
  returned: { entryId: string } | { sceneIds: string[] },
): void {
  const { sceneId, loreEntryId } = scenesToLoreEntries;
  const visible = connection
    .select({ id: scenesTable.id })
    .from(scenesTable)
    .where(eq(scenesTable.state, 'active'));
  const inUse = connection
    .select({ id: loreEntriesTable.id })
    .from(loreEntriesTable)
    .where(eq(loreEntriesTable.state, 'active'));
  const links =
    'entryId' in returned ? eq(loreEntryId, returned.entryId) : inArray(sceneId, returned.sceneIds);
  connection
    .update(scenesToLoreEntries)
    .set({ state: 'active' })
    .where(and(links, inArray(sceneId, visible), inArray(loreEntryId, inUse)))
    .run();
}
