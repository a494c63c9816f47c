import { and, eq, inArray, isNull, or } from 'drizzle-orm';
import type { EntityState } from '#shared/records/common';
import { existing } from '../records/existing';
import type { Connection } from '../storage/database';
import {
  chatConversationsTable,
  loreEntriesRelations,
  loreEntriesTable,
  scenesTable,
  scenesToLoreEntries,
} from '../storage/schema';

/** Everything outside an entry that points at it and does not survive its deletion. */
export interface LoreEntryLinks {
  scenes: { sceneId: string; state: string }[];
  /** Pairs of related entries; the entry itself is one of each. */
  relations: { loreEntryId: string; relatedId: string; relatedType: 'lore_entry' | null }[];
  /** The conversations in which the entry speaks as a character. */
  conversationIds: string[];
}

export function readLinks(connection: Connection, entryId: string): LoreEntryLinks {
  const { loreEntryId, relatedId } = loreEntriesRelations;
  return {
    scenes: connection
      .select({ sceneId: scenesToLoreEntries.sceneId, state: scenesToLoreEntries.state })
      .from(scenesToLoreEntries)
      .where(eq(scenesToLoreEntries.loreEntryId, entryId))
      .all(),
    relations: connection
      .select()
      .from(loreEntriesRelations)
      .where(or(eq(loreEntryId, entryId), eq(relatedId, entryId)))
      .all(),
    conversationIds: connection
      .select({ id: chatConversationsTable.id })
      .from(chatConversationsTable)
      .where(eq(chatConversationsTable.characterLoreEntryId, entryId))
      .all()
      .map(({ id }) => id),
  };
}

/** Ties again what still has its other end. */
export function restoreLinks(connection: Connection, entryId: string, links: LoreEntryLinks): void {
  const scenes = existing(
    connection,
    scenesTable,
    links.scenes.map(({ sceneId }) => sceneId),
  );
  for (const { sceneId, state } of links.scenes) {
    if (!scenes.has(sceneId)) continue;
    const link = { sceneId, loreEntryId: entryId, state: state as EntityState };
    connection.insert(scenesToLoreEntries).values(link).onConflictDoNothing().run();
  }
  const ends = links.relations.flatMap(({ loreEntryId, relatedId }) => [loreEntryId, relatedId]);
  const entries = existing(connection, loreEntriesTable, ends);
  for (const relation of links.relations) {
    if (!entries.has(relation.loreEntryId) || !entries.has(relation.relatedId)) continue;
    connection.insert(loreEntriesRelations).values(relation).onConflictDoNothing().run();
  }
  connection
    .update(chatConversationsTable)
    .set({ characterLoreEntryId: entryId })
    .where(
      and(
        inArray(chatConversationsTable.id, links.conversationIds),
        isNull(chatConversationsTable.characterLoreEntryId),
      ),
    )
    .run();
}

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
