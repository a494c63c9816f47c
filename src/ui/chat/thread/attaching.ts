import type { ChatAttachmentRef, ChatConversation } from '#shared/records/chat';
import { bridge } from '../../shell/bridge';
import { isSameAttachment } from '../composer/attachments';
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
export async function togglePin(
  talk: Parameters<typeof offerNovel>[0],
  conversation: Pick<ChatConversation, 'id' | 'novelId' | 'permanentAttachments'>,
  attachment: ChatAttachmentRef,
): Promise<void> {
  const { id: conversationId, permanentAttachments: pinned = [] } = conversation;
  const others = pinned.filter((other) => !isSameAttachment(other, attachment));
  const isPinned = others.length < pinned.length;
  if (!isPinned) await offerNovel(talk, conversation, attachment);
  const permanentAttachments = isPinned ? others : [...pinned, attachment];
  await talk.attempt(() =>
    bridge.chat.updateConversation({ conversationId, data: { permanentAttachments } }),
  );
}
