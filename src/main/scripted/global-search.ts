/*
 * Inserts one note, one lore entry and one chat with two branches, and brings the search index up
 * to date for them. All of it happens in one transaction, so an error on the way leaves no partial
 * fixtures. The returned ids let a test check that each item is found. The timestamps are small
 * offsets from a single start time, which gives the rows a fixed order however fast they are
 * inserted.
 */
import type { ReplyOf } from '#shared/channels/define';
import type { e2e } from '#shared/channels/scripted';
import type { Database } from '../storage/database';
import { loreEntriesTable, notesTable } from '../storage/schema';
import type { EntitySearchIndexService } from '../story/search/entity-index';
import { insertConversation } from './conversations';
import { documentOf } from './factories';

/** Adds a note, a lore entry and a chat that all contain "lantern moss", for tests of the global search. */
export function seedGlobalSearchFixtures(
  db: Database,
  entitySearchIndex: EntitySearchIndexService,
  { novelId }: { novelId?: string },
): ReplyOf<typeof e2e.seedGlobalSearch> {
  // Without a novel nothing is written, and the reply carries no data.
  if (!novelId) return { success: false };
  const start = Date.now();
  // Offsets are in milliseconds: the note is at 0, the lore entry at 10 and the chat at 20.
  const after = (milliseconds: number) => new Date(start + milliseconds).toISOString();
  const times = (milliseconds: number) => ({
    createdAt: after(milliseconds),
    updatedAt: after(milliseconds),
  });
  return db.transaction(() => {
    const note = db
      .insert(notesTable)
      .values({
        ...times(0),
        novelId,
        name: 'Global Search Note',
        content: documentOf('Ask the ferryman about the lantern moss.'),
      })
      .returning()
      .get();
    const lore = db
      .insert(loreEntriesTable)
      .values({
        ...times(10),
        novelId,
        name: 'Global Search Lore',
        description: 'Where lantern moss grows, nobody needs a lamp.',
      })
      .returning()
      .get();
    // Main has to stay first, because insertConversation makes the first branch the active one.
    const branches = ['Main', 'Alternate'].map((title, index) => {
      const branchName = index === 0 ? 'active branch' : 'alternate branch';
      const question = { role: 'user', content: `Does lantern moss grow in the ${branchName}?` } as const;
      const answer = {
        role: 'assistant',
        content: `Lantern moss grows all over the ${branchName}.`,
      } as const;
      // Question and answer alternate without sharing a time: the first branch has them at 23 and
      // 24, the second at 25 and 26.
      const messages = [question, answer].map((message, position) => ({
        ...message,
        createdAt: after(23 + 2 * index + position),
      }));
      return { title, createdAt: after(21 + index), messages };
    });
    const chat = { novelId, title: 'Global Search Chat', ...times(20), branches };
    const { conversationId, branchIds } = insertConversation(db, chat);

    // The rows were inserted directly, so the index has to be told about them, and this can happen
    // only once their ids exist.
    entitySearchIndex.syncNotes([note.id]);
    entitySearchIndex.syncLoreEntries([lore.id]);
    entitySearchIndex.syncChatConversationTree([conversationId]);
    // The cast holds because insertConversation returns one id per branch, in order, and two
    // branches were passed.
    const [activeBranchId, alternateBranchId] = branchIds as [string, string];
    const data = { noteId: note.id, loreId: lore.id, conversationId, activeBranchId, alternateBranchId };
    return { success: true, data };
  });
}
