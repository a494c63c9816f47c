import { eq } from 'drizzle-orm';
import { writeInSlices } from '../slices';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { chatMessagesTable } from '../storage/schema';
import type { EntitySearchIndexService } from '../story/search/entity-index';

const log = logger.child('CHAT_SERVICE');

/** Keeps the talks findable. One that cannot be found for a while is better than one that cannot go on. */
export class ChatSearchIndex {
  constructor(
    private readonly db: Database,
    private readonly index?: EntitySearchIndexService,
  ) {}

  /** Their titles. */
  syncConversationIndex(conversationIds: string[]): void {
    try {
      this.index?.syncChatConversations(this.db, conversationIds);
    } catch (error) {
      log.warn('Failed to sync chat conversation search index.', { conversationIds, error });
    }
  }

  syncMessageIndex(messageIds: string[]): void {
    try {
      this.index?.syncChatMessages(this.db, messageIds);
    } catch (error) {
      log.warn('Failed to sync chat message search index.', { messageIds, error });
    }
  }

  /** A chat with all that was said in it. Others have their turns meanwhile. */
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
