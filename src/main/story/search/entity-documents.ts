/*
 * Turns notes, lore entries and chats into rows of searchable text. For a record type,
 * `readDocuments` loads the records with the given ids, a build function splits each into pieces,
 * and `makeDocuments` tidies and hashes the text and drops blank pieces. Nothing is written here:
 * `syncBatch` in the index compares the result with the stored rows by `documentKey` and deletes
 * those that no longer appear. Leaving out a record or a piece is therefore how its text gets out
 * of the index.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { docToPlainText, richTextToPlainText } from '#shared/documents/index';
import type { EntitySearchDocumentKind, EntitySearchScope } from '#shared/records/search';
import { collapseWhitespace } from '#shared/text-occurrences';
import type { Database } from '../../storage/database';
import { hashText } from '../../storage/hashes';
import {
  chatConversationsTable,
  chatMessagesTable,
  type entitySearchDocumentsTable,
  loreEntriesTable,
  loreEntriesToLoreFields,
  loreFieldsTable,
  notesTable,
} from '../../storage/schema';

/** A searchable part of a record. Its key never changes. */
export type EntityDocument = Omit<typeof entitySearchDocumentsTable.$inferSelect, 'id' | 'updatedAt'>;

/** Functions that read the searchable parts of records, by record type. Deleted records have none. */
export const readDocuments: Record<
  EntitySearchDocumentKind,
  (db: Database, ids: string[]) => EntityDocument[]
> = {
  note: (db, ids) => readNotes(db, ids).flatMap(buildNoteDocuments),
  lore_entry: (db, ids) => readLoreEntries(db, ids).flatMap(buildLoreEntryDocuments),
  chat_conversation: (db, ids) => readChatConversations(db, ids).flatMap(buildChatConversationDocuments),
  chat_message: (db, ids) => readChatMessages(db, ids).flatMap(buildChatMessageDocuments),
};

type Owner = Partial<EntityDocument> & Pick<EntityDocument, 'kind' | 'entityId' | 'novelId'>;
/**
 * The optional last item sets columns for this piece alone, as `loreFieldId` does for a lore
 * detail.
 */
type Piece = [key: string, scope: EntitySearchScope, text: unknown, ids?: Partial<EntityDocument>];

function makeDocuments(owner: Owner, pieces: Piece[]): EntityDocument[] {
  return pieces.flatMap(([documentKey, scope, value, ids]) => {
    // A value that is not a string, such as a null title, counts as blank and gives no document.
    const text = typeof value === 'string' ? collapseWhitespace(value) : '';
    if (!text) return [];
    // Columns without a value must be null rather than absent, because `differs` compares just the
    // fields that the new document has.
    const nowhere = { conversationId: null, messageId: null, branchId: null, loreFieldId: null };
    // Later spreads win, so a piece can override its owner and the owner can override the nulls.
    // The hash is taken after whitespace is collapsed, so a change in spacing alone leaves it the
    // same.
    return [{ ...nowhere, ...owner, ...ids, documentKey, scope, text, contentHash: hashText(text) }];
  });
}

function readNotes(db: Database, ids: string[]) {
  const { id, novelId, name, content, state } = notesTable;
  return db
    .select({ id, novelId, name, content })
    .from(notesTable)
    .where(and(inArray(id, ids), eq(state, 'active')))
    .all();
}

/**
 * Text inside `beat` nodes is left out and cannot be found by a search.
 */
function buildNoteDocuments({ id, novelId, name, content }: ReturnType<typeof readNotes>[number]) {
  return makeDocuments({ kind: 'note', entityId: id, novelId }, [
    [`note:${id}:title`, 'note.title', name],
    [`note:${id}:content`, 'note.content', docToPlainText(content, { excludeNodeTypes: ['beat'] })],
  ]);
}

function readLoreEntries(db: Database, ids: string[]) {
  const { id, novelId, name, description, aliases, tags, state } = loreEntriesTable;
  const entries = db
    .select({ id, novelId, name, description, aliases, tags })
    .from(loreEntriesTable)
    .where(and(inArray(id, ids), eq(state, 'active')))
    .all();
  const { loreEntryId, loreFieldId, content } = loreEntriesToLoreFields;
  // One query fetches the details of the whole batch. The join drops values whose field is not
  // active or no longer of type `text`, so syncing the entries after such a change removes those
  // documents.
  const details = db
    .select({ loreEntryId, loreFieldId, content })
    .from(loreEntriesToLoreFields)
    .innerJoin(loreFieldsTable, eq(loreFieldsTable.id, loreFieldId))
    .where(
      and(inArray(loreEntryId, ids), eq(loreFieldsTable.type, 'text'), eq(loreFieldsTable.state, 'active')),
    )
    .all();
  return entries.map((entry) => ({
    ...entry,
    details: details.filter((detail) => detail.loreEntryId === entry.id),
  }));
}

/**
 * Aliases and tags are keyed by position. If the aliases A and B become just B, key 0 is rewritten
 * with B and key 1 is deleted. A blank alias gives no document but still uses up its number.
 */
function buildLoreEntryDocuments(entry: ReturnType<typeof readLoreEntries>[number]) {
  const { id, novelId, name, description, aliases, tags, details } = entry;
  return makeDocuments({ kind: 'lore_entry', entityId: id, novelId }, [
    [`lore:${id}:name`, 'lore.name', name],
    [`lore:${id}:description`, 'lore.description', richTextToPlainText(description)],
    ...aliases.map((alias, index): Piece => [`lore:${id}:alias:${index}`, 'lore.alias', alias]),
    ...tags.map((tag, index): Piece => [`lore:${id}:tag:${index}`, 'lore.tag', tag]),
    ...details.map(
      ({ loreFieldId, content }): Piece => [
        `lore:${id}:custom_text_detail:${loreFieldId}`,
        'lore.custom_text_detail',
        detailText(content),
        { loreFieldId },
      ],
    ),
  ]);
}

/** Old values are stored as plain text. */
function detailText(content: unknown): string {
  // For a plain string or null this gives undefined, so the next line can try both forms.
  const contents = (content as { textarea?: { contents?: unknown } } | null)?.textarea?.contents;
  const text = [content, contents].find((value) => typeof value === 'string');
  return richTextToPlainText(text);
}

function readChatConversations(db: Database, ids: string[]) {
  const { id, novelId, title } = chatConversationsTable;
  return db.select({ id, novelId, title }).from(chatConversationsTable).where(inArray(id, ids)).all();
}

/**
 * The title carries its own conversation id in `conversationId` too, as the messages do, so both
 * can be grouped by that column.
 */
function buildChatConversationDocuments(conversation: ReturnType<typeof readChatConversations>[number]) {
  const { id, novelId, title } = conversation;
  return makeDocuments({ kind: 'chat_conversation', entityId: id, novelId, conversationId: id }, [
    [`chat:${id}:title`, 'chat.title', title],
  ]);
}

/**
 * A message has no novel of its own here, so the join takes it from the conversation. Stale
 * messages and those of other roles, such as `tool`, are not read and thus lose their documents at
 * the next sync.
 */
function readChatMessages(db: Database, ids: string[]) {
  const { id, conversationId, branchId, content, role, isStale } = chatMessagesTable;
  return db
    .select({ id, conversationId, branchId, content, novelId: chatConversationsTable.novelId })
    .from(chatMessagesTable)
    .innerJoin(chatConversationsTable, eq(chatConversationsTable.id, conversationId))
    .where(and(inArray(id, ids), inArray(role, ['user', 'assistant']), eq(isStale, false)))
    .all();
}

/**
 * `place` holds the conversation, branch and novel ids under the names of the document columns, so
 * a column added to the query above also ends up in the document.
 */
function buildChatMessageDocuments(message: ReturnType<typeof readChatMessages>[number]) {
  const { id, content, ...place } = message;
  return makeDocuments({ kind: 'chat_message', entityId: id, messageId: id, ...place }, [
    [`chat_message:${id}:message`, 'chat.message', content],
  ]);
}
