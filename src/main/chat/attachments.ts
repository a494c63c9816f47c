/*
 * Stores and reads the attachment rows that belong to chat messages. Writes validate their input
 * or take finished snapshots, and rows read back pass through one shared reader before they leave
 * the class. The merge helper works on plain references and needs no database.
 */
import { eq, inArray } from 'drizzle-orm';
import {
  type ChatAttachmentRef,
  type ChatAttachmentSnapshot,
  ChatMessageAttachment,
  ChatMessageAttachmentInput,
  ChatMessageAttachmentPatch,
} from '#shared/records/chat';
import type { ListResult } from '#shared/records/common';
import { readRow } from '../records/listing';
import type { Connection } from '../storage/database';
import { chatMessageAttachmentsTable as attachmentsTable } from '../storage/schema';

/** The attachments of the chat messages, each as it was when its message was sent. */
export class ChatAttachmentsModel {
  constructor(private readonly db: Connection) {}

  /**
   * Returns one flat list for all given messages in no promised order, so a caller has to group it
   * by message id.
   */
  listFor(messageIds: string[]): ChatMessageAttachment[] {
    const { messageId } = attachmentsTable;
    return this.db
      .select()
      .from(attachmentsTable)
      .where(inArray(messageId, messageIds))
      .all()
      .map(readAttachment);
  }

  list(filter: { messageId?: string } = {}): ListResult<ChatMessageAttachment> {
    const data = this.db
      .select()
      .from(attachmentsTable)
      .where(filter.messageId ? eq(attachmentsTable.messageId, filter.messageId) : undefined)
      .all()
      .map(readAttachment);
    return { data, total: data.length };
  }

  create(data: ChatMessageAttachmentInput): ChatMessageAttachment {
    // Invalid input throws here, before anything is written.
    const row = ChatMessageAttachmentInput.parse(data);
    return readAttachment(this.db.insert(attachmentsTable).values(row).returning().get());
  }

  replace(messageId: string, snapshots: ChatAttachmentSnapshot[]): void {
    // Deleting and inserting form one transaction, so a failed insert also restores the old
    // attachments. An empty list simply removes them all.
    this.db.transaction((tx) => {
      tx.delete(attachmentsTable).where(eq(attachmentsTable.messageId, messageId)).run();
      for (const snapshotJson of snapshots) {
        // Type and id are copied from the snapshot into their own columns, so they agree with the
        // stored JSON.
        const { type, entityId } = snapshotJson;
        tx.insert(attachmentsTable).values({ messageId, type, entityId, snapshotJson }).run();
      }
    });
  }

  update(attachmentId: string, patch: ChatMessageAttachmentPatch): ChatMessageAttachment {
    const row = this.db
      .update(attachmentsTable)
      .set(ChatMessageAttachmentPatch.parse(patch))
      .where(eq(attachmentsTable.id, attachmentId))
      .returning()
      .get();
    // The update returns no row when no attachment has this id, which is reported as an error
    // rather than ignored.
    if (!row) throw new Error('Chat attachment not found.');
    return readAttachment(row);
  }
}

const readAttachment = (row: unknown) => readRow(ChatMessageAttachment, 'chat attachment', row);

/** Joins the lists and keeps the first of several references to the same entity. */
export function mergeAttachments(...lists: (ChatAttachmentRef[] | undefined)[]): ChatAttachmentRef[] {
  const refs = lists.flatMap((list) => list ?? []).map(({ type, entityId }) => ({ type, entityId }));
  // Later duplicates reuse the existing key, so the order of first appearance is kept across all
  // lists.
  return [...new Map(refs.map((ref) => [`${ref.type}:${ref.entityId}`, ref])).values()];
}
