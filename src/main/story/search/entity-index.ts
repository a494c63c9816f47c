import { and, eq, inArray } from 'drizzle-orm';
import type { EntitySearchDocumentKind } from '#shared/records/search';
import type { Database } from '../../storage/database';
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

  syncNotes(noteIds: string[]): void {
    this.sync('note', noteIds);
  }

  syncLoreEntries(entryIds: string[]): void {
    this.sync('lore_entry', entryIds);
  }

  /** Updates all entries with a value in one of the fields. */
  syncLoreEntriesByFieldIds(fieldIds: string[]): void {
    const entries = this.db
      .selectDistinct({ id: loreEntriesToLoreFields.loreEntryId })
      .from(loreEntriesToLoreFields)
      .where(inArray(loreEntriesToLoreFields.loreFieldId, fieldIds))
      .all();
    this.syncLoreEntries(idsOf(entries));
  }

  syncChatConversations(conversationIds: string[]): void {
    this.sync('chat_conversation', conversationIds);
  }

  syncChatMessages(messageIds: string[]): void {
    this.sync('chat_message', messageIds);
  }

  /** Updates conversations with the messages of all branches. */
  syncChatConversationTree(conversationIds: string[]): void {
    this.syncChatConversations(conversationIds);
    const messages = this.db
      .select({ id: chatMessagesTable.id })
      .from(chatMessagesTable)
      .where(inArray(chatMessagesTable.conversationId, conversationIds))
      .all();
    this.syncChatMessages(idsOf(messages));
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
        await writeInSlices(this.db, batches(this.knownIds(kind)), (ids) => this.syncBatch(kind, ids, now));
      }
    });
  }

  /** The ids of all records and of those that have documents, including deleted ones. */
  private knownIds(kind: EntitySearchDocumentKind): string[] {
    const indexed = this.db
      .selectDistinct({ id: documentsTable.entityId })
      .from(documentsTable)
      .where(eq(documentsTable.kind, kind))
      .all();
    const table = recordTables[kind];
    const records = this.db.select({ id: table.id }).from(table).all();
    return [...new Set(idsOf([...indexed, ...records]))];
  }

  private sync(kind: EntitySearchDocumentKind, entityIds: string[]): void {
    const now = new Date().toISOString();
    // After `writeTogether`, the same records are indexed only once.
    for (const batch of batches([...new Set(entityIds)]))
      afterWriting(`${kind} ${batch}`, () => this.syncBatch(kind, batch, now));
  }

  /** Writes only the documents that have changed. Documents with the same key keep their id. */
  private syncBatch(kind: EntitySearchDocumentKind, ids: string[], updatedAt: string): void {
    const stored = this.db
      .select()
      .from(documentsTable)
      .where(and(eq(documentsTable.kind, kind), inArray(documentsTable.entityId, ids)))
      .all();
    const unmatched = new Map(stored.map((document) => [document.documentKey, document]));
    for (const document of readDocuments[kind](this.db, ids)) {
      const old = unmatched.get(document.documentKey);
      unmatched.delete(document.documentKey);
      const row = { ...document, updatedAt };
      if (!old) this.db.insert(documentsTable).values(row).run();
      else if (differs(document, old)) {
        this.db.update(documentsTable).set(row).where(eq(documentsTable.id, old.id)).run();
      }
    }
    if (unmatched.size) {
      const removedIds = idsOf([...unmatched.values()]);
      this.db.delete(documentsTable).where(inArray(documentsTable.id, removedIds)).run();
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
