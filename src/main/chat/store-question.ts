import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatMessage } from '#shared/records/chat';
import { isVisibleMessage } from './branch-tree';
import { buildEditedMetadata } from './message-edits';
import type { ChatStores } from './stores';

/** Stores the writer's question. If the same question is still waiting for its answer, it is reused instead. */
export function storeQuestion({ messagesModel }: ChatStores, request: ChatSendRequest): ChatMessage {
  const { conversationId, branchId, sourceUserMessageId: source } = request;
  const content = request.text.trim();
  const latest = messagesModel.list({ branchId }).data.filter(isVisibleMessage).at(-1);
  if (latest?.role === 'user' && latest.content === content) return latest;

  const isEdit = source && !request.sourceAssistantMessageId;
  const metadataJson = isEdit
    ? buildEditedMetadata(null, { kind: 'regenerated', sourceMessageId: source })
    : undefined;
  return messagesModel.create({ conversationId, branchId, role: 'user', content, metadataJson });
}
