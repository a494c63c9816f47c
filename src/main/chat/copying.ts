/*
 * Duplicates a chat by reading all its rows first and then inserting them again under new ids,
 * table by table. The conversation, branches and messages get their new ids before the first
 * insert, because rows point to others that are stored later, as a conversation does to its active
 * branch. While the rows are written, each reference is translated through that one table of ids,
 * and one running clock dates them all.
 */
import { eq } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { ChatMessageMetadata } from '#shared/records/chat';
import type { Connection } from '../storage/database';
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
import { buildChatStores } from './stores';

/** So many rows go to the database in one statement. */
const AT_ONCE = 100;

/** Copies a chat with everything in it and answers the copy's id. */
export function copyConversation(connection: Connection, conversationId: string): string {
  const source = readWhole(connection, conversationId);
  const { conversation, branches, messages, attachments, invocations } = source;
  const copies = new Copies();
  // Only these three kinds are referred to by other rows. Attachments and tool invocations are
  // not, so copyRows simply gives them a fresh id.
  for (const { id } of [conversation, ...branches, ...messages]) copies.add(id);
  const stamp = clock();

  function copyRows<Table extends SQLiteTable, Row extends object>(
    table: Table,
    rows: Row[],
    place: (row: Row) => Partial<Table['$inferSelect']>,
  ) {
    // The order of the spreads matters: the fresh id and dates replace those of the source row,
    // and `place` comes last so that it can set a planned id and the translated references.
    const copied = rows.map((row) => ({ ...row, id: generateUniqueString(), ...stamp(), ...place(row) }));
    // 250 rows go out as 100, 100 and 50. With no rows the loop does not run, which matters
    // because drizzle rejects an insert without values.
    for (let from = 0; from < copied.length; from += AT_ONCE) {
      connection
        .insert(table)
        .values(copied.slice(from, from + AT_ONCE))
        .run();
    }
  }

  const id = copies.of(conversationId)!;
  // If the active branch is unset or not among the copied ones, the copy shows the first branch,
  // or none when the chat has no branches.
  copyRows(conversationsTable, [conversation], (row) => ({
    id,
    ...titleOfCopy(connection, row),
    activeBranchId: copies.of(row.activeBranchId) ?? copies.of(branches[0]?.id),
  }));
  // A branch can name a message that is inserted only in the next step; its new id is already
  // known.
  copyRows(branchesTable, branches, (row) => ({
    id: copies.of(row.id)!,
    conversationId: id,
    parentBranchId: copies.of(row.parentBranchId),
    forkedFromMessageId: copies.of(row.forkedFromMessageId),
  }));
  copyRows(messagesTable, messages, (row) => ({
    id: copies.of(row.id)!,
    conversationId: id,
    branchId: copies.of(row.branchId)!,
    metadataJson: copies.ofLinks(row.metadataJson),
  }));
  copyRows(attachmentsTable, attachments, (row) => ({ messageId: copies.of(row.messageId)! }));
  copyRows(invocationsTable, invocations, (row) => ({
    messageId: copies.of(row.messageId)!,
    branchId: copies.of(row.branchId)!,
  }));
  return id;
}

function readWhole(connection: Connection, conversationId: string) {
  const conversation = connection
    .select()
    .from(conversationsTable)
    .where(eq(conversationsTable.id, conversationId))
    .get();
  if (!conversation) throw new Error('Chat conversation not found.');
  const stores = buildChatStores(connection);
  // Attachments and invocations are found through the message ids, so the messages are read first.
  // The order of each list is kept, since the copies are dated in that order.
  const messages = stores.messagesModel.list({ conversationId }).data;
  const messageIds = messages.map(({ id }) => id);
  return {
    conversation,
    branches: stores.branchesModel.list({ conversationId }).data,
    messages,
    attachments: stores.attachmentsModel.listFor(messageIds),
    invocations: stores.toolInvocationsModel.listFor(messageIds),
  };
}

function titleOfCopy(connection: Connection, source: typeof conversationsTable.$inferSelect) {
  // `userRenamed: true` keeps an automatic title from replacing the "(Copy)" one. A character chat
  // gets a title built from the character's name instead and stays open to automatic titles.
  if (!isCharacterConversation(source)) return { title: `${source.title} (Copy)`, userRenamed: true };
  const { name } = validateCharacterConversationTarget(connection, source);
  return { title: buildCharacterConversationTitle(name), userRenamed: false };
}

/** Every copied row is a millisecond younger than the one before it, so that it keeps its place. */
function clock() {
  // Shared by all tables: three rows copied at time t are dated t, t + 1 and t + 2. The last dates
  // may lie slightly ahead of the real clock.
  let time = Date.now();
  return () => {
    const now = new Date(time++).toISOString();
    return { createdAt: now, updatedAt: now };
  };
}

/** What leads to something of the chat leads to its copy in the copied chat, and nowhere when there is none. */
class Copies {
  private readonly ids = new Map<string, string>();

  add(id: string): void {
    // Call this once per id, before any lookup: a second call would assign another new id, and
    // rows already written would point to the old one.
    this.ids.set(id, generateUniqueString());
  }

  of(id: string | null | undefined): string | null {
    return this.ids.get(id ?? '') ?? null;
  }

  /**
   * Other metadata is carried over unchanged, and missing metadata stays null. A link to a message
   * outside the copied chat becomes null, so the copy never points back into the source.
   */
  ofLinks(metadata: ChatMessageMetadata | null = null): ChatMessageMetadata | null {
    const { edited, regeneration } = metadata ?? {};
    return (
      metadata && {
        ...metadata,
        edited: edited && { ...edited, sourceMessageId: this.of(edited.sourceMessageId) },
        regeneration: regeneration && {
          sourceAssistantMessageId: this.of(regeneration.sourceAssistantMessageId),
          sourceUserMessageId: this.of(regeneration.sourceUserMessageId),
        },
      }
    );
  }
}
