import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatMessage } from '#shared/records/chat';
import { isVisibleMessage } from './branch-tree';
import { buildEditedMetadata } from './message-edits';
import type { ChatStores } from './stores';

/**
 * Stores the writer's question. If the same question is still waiting for its answer, or for the rest of it, it is reused
 * instead.
 */
export function storeQuestion({ messagesModel }: ChatStores, request: ChatSendRequest): ChatMessage {
  const {
    conversationId,
    branchId,
    sourceUserMessageId: source,
    sourceAssistantMessageId: replyId,
  } = request;
  const content = request.text.trim();
  const messages = messagesModel.list({ branchId }).data.filter(isVisibleMessage);
  const latest = messages.findLast(({ role }) => role === 'user');
  const isWaiting = latest === messages.at(-1) || messages.some(({ id }) => id === replyId);
  if (latest && latest.content === content && isWaiting) return latest;

  const isEdit = source && !replyId;
  const metadataJson = isEdit
    ? buildEditedMetadata(null, { kind: 'regenerated', sourceMessageId: source })
    : undefined;
  return messagesModel.create({ conversationId, branchId, role: 'user', content, metadataJson });
}
