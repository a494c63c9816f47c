import type { ChatAttachmentRef, ChatConversation } from '#shared/records/chat';
import { bridge } from '../../shell/bridge';
import { isAmong, isSameAttachment } from '../composer/attachments';
import type { OpenTalk } from './changes';

/** What has to be settled before something is attached: a chat that gets a novel may belong to it from then on. */
export async function offerNovel(
  { ask, translate, attempt }: Pick<OpenTalk, 'ask' | 'translate' | 'attempt'>,
  { id: conversationId, novelId }: Pick<ChatConversation, 'id' | 'novelId'>,
  { type, entityId }: ChatAttachmentRef,
): Promise<void> {
  if (type !== 'novel' || novelId) return;
  const novel = await attempt(() => bridge.novels.getOne(entityId));
  const name = novel?.data?.title.trim() || translate('chat.attachments.novelLabel');
  const question = {
    text: translate('chat.attachments.associateConfirm', { name }),
    yes: translate('chat.attachments.associate'),
  };
  if (await ask(question))
    await attempt(() => bridge.chat.updateConversation({ conversationId, data: { novelId: entityId } }));
}

/** Pinned, it goes along with every message; pinned again, no longer. */
export function togglePin(conversation: ChatConversation, attachment: ChatAttachmentRef) {
  const { id: conversationId, permanentAttachments: pinned = [] } = conversation;
  const permanentAttachments = isAmong(pinned, attachment)
    ? pinned.filter((other) => !isSameAttachment(other, attachment))
    : [...pinned, attachment];
  return bridge.chat.updateConversation({ conversationId, data: { permanentAttachments } });
}
