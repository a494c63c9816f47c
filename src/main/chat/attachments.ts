import { eq } from 'drizzle-orm';
import {
  ChatMessageAttachment,
  ChatMessageAttachmentInput,
  ChatMessageAttachmentPatch,
} from '#shared/records/chat';
import type { ListResult } from '#shared/records/common';
import type { Connection } from '../storage/database';
import { chatMessageAttachmentsTable as attachmentsTable } from '../storage/schema';
import { readRow } from '../story/listing';

/** What went along with a message, as it was then. */
export class ChatAttachmentsModel {
  constructor(private readonly db: Connection) {}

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
    const row = ChatMessageAttachmentInput.parse(data);
    return readAttachment(this.db.insert(attachmentsTable).values(row).returning().get());
  }

  update(attachmentId: string, patch: ChatMessageAttachmentPatch): ChatMessageAttachment {
    const row = this.db
      .update(attachmentsTable)
      .set(ChatMessageAttachmentPatch.parse(patch))
      .where(eq(attachmentsTable.id, attachmentId))
      .returning()
      .get();
    if (!row) throw new Error('Chat attachment not found.');
    return readAttachment(row);
  }
}

const readAttachment = (row: unknown) => readRow(ChatMessageAttachment, 'chat attachment', row);
