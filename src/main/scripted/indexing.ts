/*
 * Reads the ids of all scenes, lore entries, notes and conversations, and has the mention and
 * search services process them. It has to run after the last fixture is inserted, since rows added
 * later are not picked up.
 */
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { Database } from '../storage/database';
import { chatConversationsTable, loreEntriesTable, notesTable, scenesTable } from '../storage/schema';
import { LoreMentionService } from '../story/lore-mentions';
import { EntitySearchIndexService } from '../story/search/entity-index';
import { NovelSearchIndexService } from '../story/search/novel-index';

/**
 * Builds the mentions and search documents of all texts. The fixtures are inserted directly, without the services that
 * would do this.
 */
export function indexEverything(db: Database): void {
  // Loads just the id column; the services are given ids, not rows.
  const idsIn = (table: SQLiteTable & { id: SQLiteColumn }) =>
    db
      .select({ id: table.id })
      .from(table)
      .all()
      .map(({ id }) => id as string);
  const scenes = idsIn(scenesTable);
  const entries = idsIn(loreEntriesTable);
  const notes = idsIn(notesTable);

  const mentions = new LoreMentionService(db);
  // Mentions are synced one text at a time, whereas the search services below take whole lists of
  // ids.
  for (const id of scenes) mentions.syncForScene(id);
  for (const id of entries) mentions.syncForLoreEntry(id);
  for (const id of notes) mentions.syncForNote(id);

  new NovelSearchIndexService(db).syncSceneDocumentsBatch(scenes);
  const entitySearchIndex = new EntitySearchIndexService(db);
  entitySearchIndex.syncLoreEntries(entries);
  entitySearchIndex.syncNotes(notes);
  // Conversations take no part in the mention step, so their ids are read only here.
  entitySearchIndex.syncChatConversationTree(idsIn(chatConversationsTable));
}
