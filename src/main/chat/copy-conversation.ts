import { eq } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { Database } from '../storage/database';
import {
  chatMessageAttachmentsTable as attachmentsTable,
  chatBranchesTable as branchesTable,
  chatConversationsTable as conversationsTable,
  generateUniqueString,
  chatToolInvocationsTable as invocationsTable,
  chatMessagesTable as messagesTable,
} from '../storage/schema';
import {
  buildCharacterConversationTitle,
  isCharacterConversation,
  validateCharacterConversationTarget,
} from './character-chats';
import type { ChatStores } from './stores';

/** The number of rows per insert statement. */
const BATCH_SIZE = 100;

/** Copies a chat with its branches, messages, attachments and tool invocations. Returns the id of the copy. */
export function copyConversation(
  db: Database,
  stores: ChatStores,
  conversationId: string,
  { id: copyId = generateUniqueString(), title: chosenTitle }: { id?: string; title?: string } = {},
): string {
  const conversation = db
    .select()
    .from(conversationsTable)
    .where(eq(conversationsTable.id, conversationId))
    .get();
  if (!conversation) throw new Error('Chat conversation not found.');
  const branches = stores.branchesModel.list({ conversationId }).data;
  const messages = stores.messagesModel.list({ conversationId }).data;
  const ofMessages = { messageId: messages.map(({ id }) => id) };
  const newIds = new Map([[conversationId, copyId]]);
  for (const { id } of [...branches, ...messages]) newIds.set(id, generateUniqueString());
  let time = Date.now();

  /** Stores copies of the rows. The ids of copied rows in them are replaced by those of the copies. */
  function copyRows(table: SQLiteTable, rows: { id: string }[]) {
    const copied = rows.map((row) => {
      // Each copy is dated a millisecond after the one before it, so that their order stays.
      const now = new Date(time++).toISOString();
      const copy = JSON.parse(JSON.stringify(row), (_, value) => newIds.get(value) ?? value);
      return { ...copy, id: newIds.get(row.id) ?? generateUniqueString(), createdAt: now, updatedAt: now };
    });
    for (let from = 0; from < copied.length; from += BATCH_SIZE) {
      db.insert(table)
        .values(copied.slice(from, from + BATCH_SIZE))
        .run();
    }
  }

  const shownBranch = branches.find(({ id }) => id === conversation.activeBranchId) ?? branches[0];
  const title = titleOfCopy(db, conversation, chosenTitle);
  const renamed = { ...conversation, ...title, activeBranchId: shownBranch?.id ?? null };
  copyRows(conversationsTable, [renamed]);
  copyRows(branchesTable, branches);
  copyRows(messagesTable, messages);
  copyRows(attachmentsTable, stores.attachmentsModel.list(ofMessages).data);
  copyRows(invocationsTable, stores.toolInvocationsModel.list(ofMessages).data);
  return copyId;
}

function titleOfCopy(
  db: Database,
  source: typeof conversationsTable.$inferSelect,
  title = `${source.title} (Copy)`,
) {
  if (!isCharacterConversation(source)) return { title, userRenamed: true };
  const { name } = validateCharacterConversationTarget(db, source);
  return { title: buildCharacterConversationTitle(name), userRenamed: false };
}
