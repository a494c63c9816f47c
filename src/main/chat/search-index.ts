import { eq } from 'drizzle-orm';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { chatMessagesTable } from '../storage/schema';
import { writeInSlices } from '../storage/slices';
import type { EntitySearchIndexService } from '../story/search/entity-index';

const log = logger.child('CHAT_SERVICE');

/**
 * Updates the search index of the chats. Errors are only logged: a chat must go on even if it cannot be found for a
 * while.
 */
export class ChatSearchIndex {
  constructor(
    private readonly db: Database,
    private readonly index: EntitySearchIndexService,
  ) {}

  /** Indexes the titles of the chats. */
  syncConversationIndex(conversationIds: string[]): void {
    try {
      this.index.syncChatConversations(conversationIds);
    } catch (error) {
      log.warn('Failed to sync chat conversation search index.', { conversationIds, error });
    }
  }

  syncMessageIndex(messageIds: string[]): void {
    try {
      this.index.syncChatMessages(messageIds);
    } catch (error) {
      log.warn('Failed to sync chat message search index.', { messageIds, error });
    }
  }

  /** Indexes a chat with all its messages, in slices, so that other work is not blocked. */
  async syncWholeConversation(conversationId: string): Promise<void> {
    this.syncConversationIndex([conversationId]);
    const { id } = chatMessagesTable;
    const messages = this.db
      .select({ id })
      .from(chatMessagesTable)
      .where(eq(chatMessagesTable.conversationId, conversationId))
      .all();
    try {
      await writeInSlices(this.db, messages, (message) => this.syncMessageIndex([message.id]));
    } catch (error) {
      log.warn('Failed to sync chat conversation search index.', { conversationId, error });
    }
  }
}
