import { and, desc, eq, getTableColumns, isNull, type SQL, sql } from 'drizzle-orm';
import {
  ChatConversation,
  ChatConversationInput,
  ChatConversationPatch,
  ChatConversationSummary,
} from '#shared/records/chat';
import { DEFAULT_CHAT_TITLE } from '#shared/records/chat-defaults';
import type { ListParams, ListResult } from '#shared/records/common';
import { type ListRules, listPage, readEach, readRow } from '../records/listing';
import type { Database } from '../storage/database';
import { isOneOf } from '../storage/prepared';
import {
  chatMessagesTable,
  chatConversationsTable as conversationsTable,
  llmProvidersTable,
  loreEntriesTable,
  novelsTable,
} from '../storage/schema';

const { id, title, updatedAt, characterLoreEntryId } = conversationsTable;

/** The page size when a request names none: the list of chats is never cut off, so that old ones stay reachable. */
const UNLIMITED = 2 ** 31;
const listRules: ListRules = {
  table: conversationsTable,
  sortable: ['id', 'title', 'createdAt', 'updatedAt'],
  sort: { field: 'updatedAt', order: 'DESC' },
  perPage: UNLIMITED,
  maxPerPage: UNLIMITED,
};

const ownColumns = getTableColumns(conversationsTable);
const columnsWithName = { ...ownColumns, characterName: loreEntriesTable.name };
const isCharacterEntry = eq(loreEntriesTable.id, characterLoreEntryId);
const newestMessageAt = sql<string | null>`(
  select max(${chatMessagesTable.createdAt}) from ${chatMessagesTable}
  where ${chatMessagesTable.conversationId} = ${id}
)`;

/** The chats. The name of a character is read from its lore entry, so that it is always the current one. */
export class ChatConversationsModel {
  constructor(private readonly db: Database) {}

  /** `novelId: null` selects the chats without a novel. */
  list(params: ListParams<{ novelId?: string | null }> = {}): ListResult<ChatConversation> {
    const where = inNovel(params.filter?.novelId);
    return listPage(this.db, listRules, params, where, (ids) =>
      readEach(this.select().where(isOneOf(id, ids)).all(), readConversation),
    );
  }

  /** The chats with the latest messages come first. */
  listSummaries(filter: { novelId?: string | null } = {}): ListResult<ChatConversationSummary> {
    const rows = this.db
      .select({ ...columnsWithName, novelTitle: novelsTable.title, lastMessageAt: newestMessageAt })
      .from(conversationsTable)
      .leftJoin(loreEntriesTable, isCharacterEntry)
      .leftJoin(novelsTable, eq(novelsTable.id, conversationsTable.novelId))
      .where(inNovel(filter.novelId))
      .orderBy(desc(sql`coalesce(${newestMessageAt}, ${updatedAt})`), desc(updatedAt))
      .all();
    const data = readEach(rows, (row) =>
      readRow(ChatConversationSummary, 'chat conversation summary', withTrimmedName(row)),
    );
    return { data, total: data.length };
  }

  getOne(conversationId: string): ChatConversation | null {
    const row = this.select().where(eq(id, conversationId)).get();
    return row ? readConversation(row) : null;
  }

  create(data: ChatConversationInput = {}): ChatConversation {
    const input = ChatConversationInput.parse(data);
    const now = new Date().toISOString();
    const row = this.db
      .insert(conversationsTable)
      .values({ ...input, title: input.title?.trim() || DEFAULT_CHAT_TITLE, createdAt: now, updatedAt: now })
      .returning({ id })
      .get();
    return this.getOne(row.id)!;
  }

  /** `userRenamed` can only be turned on: once the writer has named a chat, no automatic title replaces the name. */
  update(conversationId: string, patch: ChatConversationPatch): ChatConversation {
    const { userRenamed, ...fields } = ChatConversationPatch.parse(patch);
    const { providerConnectionId: connectionId } = fields;
    // The writer may have removed the connection meanwhile, in another window.
    if (connectionId && !this.isConnection(connectionId)) fields.providerConnectionId = null;
    const row = this.write({ ...fields, ...(userRenamed && { userRenamed }) }, eq(id, conversationId));
    if (!row) throw new Error('Chat conversation not found.');
    return row;
  }

  /** Returns null when the writer has named the chat, or when its title is no longer the expected one. */
  updateAutoTitle(conversationId: string, newTitle: string, expected?: string): ChatConversation | null {
    const isUntouched = and(
      eq(id, conversationId),
      eq(conversationsTable.userRenamed, false),
      expected === undefined ? undefined : eq(title, expected),
    );
    return this.write({ title: newTitle.trim() }, isUntouched);
  }

  /** Sets the date of the last change, by which the chats are sorted. */
  markChanged(conversationId: string): ChatConversation {
    return this.update(conversationId, {});
  }

  setActiveBranch(conversationId: string, branchId: string | null): ChatConversation {
    return this.update(conversationId, { activeBranchId: branchId });
  }

  /** Deletes the chat with its messages. */
  remove(conversationId: string): ChatConversation {
    const conversation = this.getOne(conversationId);
    if (!conversation) throw new Error('Chat conversation not found.');
    this.db.delete(conversationsTable).where(eq(id, conversationId)).run();
    return conversation;
  }

  private isConnection(connectionId: string): boolean {
    const connections = this.db.select({ id: llmProvidersTable.id }).from(llmProvidersTable);
    return connections.where(eq(llmProvidersTable.id, connectionId)).get() !== undefined;
  }

  private write(
    fields: Partial<typeof conversationsTable.$inferInsert>,
    where: SQL | undefined,
  ): ChatConversation | null {
    const row = this.db
      .update(conversationsTable)
      .set({ ...fields, updatedAt: new Date().toISOString() })
      .where(where)
      .returning({ id })
      .get();
    return row ? this.getOne(row.id) : null;
  }

  private select() {
    return this.db
      .select(columnsWithName)
      .from(conversationsTable)
      .leftJoin(loreEntriesTable, isCharacterEntry);
  }
}

function inNovel(novelId: string | null | undefined): SQL | undefined {
  if (novelId === undefined) return undefined;
  return novelId === null ? isNull(conversationsTable.novelId) : eq(conversationsTable.novelId, novelId);
}

function withTrimmedName<Row extends { characterName: string | null }>(row: Row): Row {
  return { ...row, characterName: row.characterName?.trim() || null };
}

function readConversation(row: { characterName: string | null }): ChatConversation {
  return readRow(ChatConversation, 'chat conversation', withTrimmedName(row));
}
