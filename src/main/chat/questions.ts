/*
 * Stores a question as a user message of its branch, or returns the message already there if the
 * same text is still the latest one.
 */
import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatMessage } from '#shared/records/chat';
import { isSpoken } from './branch-tree';
import { buildEditedMetadata } from './changes';
import type { ChatStores } from './stores';

/** Stores what the writer says. What still waits for its answer is not said twice. */
export function storeQuestion({ messagesModel }: ChatStores, request: ChatSendRequest): ChatMessage {
  const { conversationId, branchId, sourceUserMessageId: source, isRetry } = request;
  const content = request.text.trim();
  const said = messagesModel.list({ branchId }).data.filter(isSpoken);
  // A retry looks past later answers to the last user message. Otherwise only the very last spoken
  // message counts, so repeating a question that has been answered stores a new message.
  const latest = isRetry ? said.findLast(({ role }) => role === 'user') : said.at(-1);
  if (latest?.role === 'user' && latest.content === content) return latest;

  // The source is recorded only if the request names a user message and no assistant message.
  const takesPlace = source && !request.sourceAssistantMessageId;
  const metadataJson = takesPlace
    ? buildEditedMetadata(null, { kind: 'regenerated', sourceMessageId: source })
    : undefined;
  return messagesModel.create({ conversationId, branchId, role: 'user', content, metadataJson });
}
