import { and, eq, inArray } from 'drizzle-orm';
import type { EntitySearchDocumentKind } from '#shared/records/search';
import type { Connection, Database } from '../../storage/database';
import {
  chatConversationsTable,
  chatMessagesTable,
  entitySearchDocumentsTable as documentsTable,
  entitySearchIndexMetaTable,
  loreEntriesTable,
  loreEntriesToLoreFields,
  notesTable,
} from '../../storage/schema';
import { afterWriting, writeInSlices } from '../../storage/slices';
import { type EntityDocument, readDocuments } from './entity-documents';
import { SearchIndexState } from './index-state';

/** The number of records that are read together. */
const BATCH_SIZE = 10;

/** The full-text index of notes, lore entries and chats. */
export class EntitySearchIndexService {
  private readonly state: SearchIndexState;

  constructor(private readonly db: Database) {
    this.state = new SearchIndexState(db, entitySearchIndexMetaTable);
  }

  syncNotes(connection: Connection, noteIds: string[]): void {
    this.sync(connection, 'note', noteIds);
  }

  syncLoreEntries(connection: Connection, entryIds: string[]): void {
    this.sync(connection, 'lore_entry', entryIds);
  }

  /** Updates all entries with a value in one of the fields. */
  syncLoreEntriesByFieldIds(connection: Connection, fieldIds: string[]): void {
    const entries = connection
      .selectDistinct({ id: loreEntriesToLoreFields.loreEntryId })
      .from(loreEntriesToLoreFields)
      .where(inArray(loreEntriesToLoreFields.loreFieldId, fieldIds))
      .all();
    this.syncLoreEntries(connection, idsOf(entries));
  }

  syncChatConversations(connection: Connection, conversationIds: string[]): void {
    this.sync(connection, 'chat_conversation', conversationIds);
  }

  syncChatMessages(connection: Connection, messageIds: string[]): void {
    this.sync(connection, 'chat_message', messageIds);
  }

  /** Updates conversations with the messages of all branches. */
  syncChatConversationTree(connection: Connection, conversationIds: string[]): void {
    this.syncChatConversations(connection, conversationIds);
    const messages = connection
      .select({ id: chatMessagesTable.id })
      .from(chatMessagesTable)
      .where(inArray(chatMessagesTable.conversationId, conversationIds))
      .all();
    this.syncChatMessages(connection, idsOf(messages));
  }

  isBackgroundRebuildRequired(): boolean {
    return this.state.isRebuildRequired();
  }

  /**
   * Rebuilds the index in slices. Each record is read and written in the same slice, so that a change made in between
   * is not overwritten with old text.
   */
  async rebuildAllDocuments(): Promise<void> {
    await this.state.runRebuild(async () => {
      const now = new Date().toISOString();
      for (const kind of Object.keys(recordTables) as EntitySearchDocumentKind[]) {
        await writeInSlices(this.db, batches(this.knownIds(kind)), (ids) =>
          this.syncBatch(this.db, kind, ids, now),
        );
      }
    });
  }

  /** The ids of all records and of those that have documents, including deleted ones. */
  private knownIds(kind: EntitySearchDocumentKind): string[] {
    const found = this.db
      .selectDistinct({ id: documentsTable.entityId })
      .from(documentsTable)
      .where(eq(documentsTable.kind, kind))
      .all();
    const table = recordTables[kind];
    const records = this.db.select({ id: table.id }).from(table).all();
    return [...new Set(idsOf([...found, ...records]))];
  }

  private sync(connection: Connection, kind: EntitySearchDocumentKind, entityIds: string[]): void {
    const now = new Date().toISOString();
    for (const batch of batches([...new Set(entityIds)]))
      afterWriting(`${kind} ${batch}`, ({ isLater }) =>
        this.syncBatch(isLater ? this.db : connection, kind, batch, now),
      );
  }

  /** Writes only the documents that have changed. Documents with the same key keep their id. */
  private syncBatch(
    connection: Connection,
    kind: EntitySearchDocumentKind,
    ids: string[],
    updatedAt: string,
  ): void {
    const stored = connection
      .select()
      .from(documentsTable)
      .where(and(eq(documentsTable.kind, kind), inArray(documentsTable.entityId, ids)))
      .all();
    const unmatched = new Map(stored.map((document) => [document.documentKey, document]));
    for (const document of readDocuments[kind](connection, ids)) {
      const old = unmatched.get(document.documentKey);
      unmatched.delete(document.documentKey);
      const row = { ...document, updatedAt };
      if (!old) connection.insert(documentsTable).values(row).run();
      else if (differs(document, old)) {
        connection.update(documentsTable).set(row).where(eq(documentsTable.id, old.id)).run();
      }
    }
    if (unmatched.size) {
      const removedIds = idsOf([...unmatched.values()]);
      connection.delete(documentsTable).where(inArray(documentsTable.id, removedIds)).run();
    }
  }
}

/** The tables of the records, in the order in which they are indexed. */
const recordTables = {
  note: notesTable,
  lore_entry: loreEntriesTable,
  chat_conversation: chatConversationsTable,
  chat_message: chatMessagesTable,
} satisfies Record<EntitySearchDocumentKind, unknown>;

function differs(document: EntityDocument, old: EntityDocument): boolean {
  return (Object.keys(document) as (keyof EntityDocument)[]).some((field) => document[field] !== old[field]);
}

function idsOf<Id>(rows: { id: Id }[]): Id[] {
  return rows.map(({ id }) => id);
}

function batches<Item>(items: Item[]): Item[][] {
  const count = Math.ceil(items.length / BATCH_SIZE);
  return Array.from({ length: count }, (_, index) =>
    items.slice(index * BATCH_SIZE, (index + 1) * BATCH_SIZE),
  );
}
