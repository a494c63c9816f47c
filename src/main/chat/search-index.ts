import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import type { EntitySearchIndexService } from '../story/search/entity-index';

const log = logger.child('CHAT_SERVICE');

/** Keeps the talks findable. One that cannot be found for a while is better than one that cannot go on. */
export class ChatSearchIndex {
  constructor(
    private readonly db: Database,
    private readonly index?: EntitySearchIndexService,
  ) {}

  syncConversationIndex(conversationIds: string[], mode: 'title_only' | 'full_tree' = 'title_only'): void {
    try {
      if (mode === 'full_tree') this.index?.syncChatConversationTree(this.db, conversationIds);
      else this.index?.syncChatConversations(this.db, conversationIds);
    } catch (error) {
      log.warn('Failed to sync chat conversation search index.', { conversationIds, mode, error });
    }
  }

  syncMessageIndex(messageIds: string[]): void {
    try {
      this.index?.syncChatMessages(this.db, messageIds);
    } catch (error) {
      log.warn('Failed to sync chat message search index.', { messageIds, error });
    }
  }
}
