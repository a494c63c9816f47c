import type { Connection } from '../storage/database';
import { ChatAttachmentsModel } from './attachments';
import { BranchTree } from './branch-tree';
import { ChatBranchesModel } from './branches';
import { ChatConversationsModel } from './conversations';
import { ChatMessagesModel } from './messages';
import { ChatToolInvocationsModel } from './tool-invocations';

export type ChatStores = ReturnType<typeof buildChatStores>;

export function buildChatStores(db: Connection) {
  return {
    conversationsModel: new ChatConversationsModel(db),
    branchesModel: new ChatBranchesModel(db),
    messagesModel: new ChatMessagesModel(db),
    attachmentsModel: new ChatAttachmentsModel(db),
    toolInvocationsModel: new ChatToolInvocationsModel(db),
  };
}

export function readBranchTree(stores: ChatStores, conversationId: string): BranchTree {
  return new BranchTree(
    stores.branchesModel.list({ conversationId }).data,
    stores.messagesModel.list({ conversationId }).data,
  );
}
