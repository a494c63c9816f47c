/*
 * Sets hidden links back to active after something they belong to has returned. A link between a
 * scene and an entry needs both ends active: if an entry returns that is linked to an active and a
 * deleted scene, just the first link is shown. The second follows when this runs for that scene
 * after its own return.
 */
import { type AnyColumn, and, eq, exists, inArray } from 'drizzle-orm';
import type { Database } from '../storage/database';
import { loreEntriesTable, scenesLabelsTable, scenesTable, scenesToLoreEntries } from '../storage/schema';

/** Shows the labels and linked entries of scenes again after a scene, a label or an entry was restored. */
export function showLinks(db: Database, returned: { entryId: string } | { sceneIds: string[] }): void {
  const { sceneId, loreEntryId } = scenesToLoreEntries;
  // Builds a condition checked for each link row, so the state of the scene or entry must be
  // restored before this runs.
  const isActive = (table: typeof scenesTable | typeof loreEntriesTable, id: AnyColumn) => {
    const condition = and(eq(table.id, id), eq(table.state, 'active'));
    return exists(db.select().from(table).where(condition));
  };
  if ('sceneIds' in returned) {
    const { sceneId } = scenesLabelsTable;
    const ofScenes = and(inArray(sceneId, returned.sceneIds), isActive(scenesTable, sceneId));
    db.update(scenesLabelsTable).set({ state: 'active' }).where(ofScenes).run();
  }
  const links =
    'entryId' in returned ? eq(loreEntryId, returned.entryId) : inArray(sceneId, returned.sceneIds);
  db.update(scenesToLoreEntries)
    .set({ state: 'active' })
    .where(and(links, isActive(scenesTable, sceneId), isActive(loreEntriesTable, loreEntryId)))
    .run();
}
