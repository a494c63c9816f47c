import type { ChatAttachmentRef, ChatConversation } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { includesAttachment, isSameAttachment } from '../composer/attachments';
import type { ThreadData } from './use-thread';

/** When a novel is attached to a chat without one, asks whether the chat should belong to that novel. */
export async function offerNovelLink(
  { ask, translate, attempt }: Pick<ThreadData, 'ask' | 'translate' | 'attempt'>,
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

/** The last change of pinned attachments. Each change waits for the one before it, because it stores the whole list. */
let lastChange: Promise<unknown> = Promise.resolve();

/** Pins an attachment, so that it is sent with every message, or unpins it. */
export async function togglePin(
  context: Parameters<typeof offerNovelLink>[0],
  conversation: Pick<ChatConversation, 'id' | 'novelId' | 'permanentAttachments'>,
  attachment: ChatAttachmentRef,
): Promise<void> {
  const { id: conversationId, permanentAttachments: pinned = [] } = conversation;
  const isPinned = includesAttachment(pinned, attachment);
  if (!isPinned) await offerNovelLink(context, conversation, attachment);
  const change = async () => {
    const { data } = await bridge.chat.getConversation({ conversationId });
    const others = (data?.permanentAttachments ?? []).filter((other) => !isSameAttachment(other, attachment));
    const permanentAttachments = isPinned ? others : [...others, attachment];
    await bridge.chat.updateConversation({ conversationId, data: { permanentAttachments } });
  };
  lastChange = lastChange.then(() => context.attempt(change));
  await lastChange;
}
