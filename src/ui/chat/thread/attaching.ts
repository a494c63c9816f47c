import type { ChatAttachmentRef, ChatConversation } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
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

/** Each change of what is pinned builds on the one before it, which the page may not show yet. */
let pinning: Promise<unknown> = Promise.resolve();

/** Pinned, it goes along with every message; pinned again, no longer. */
export async function togglePin(
  talk: Parameters<typeof offerNovel>[0],
  conversation: Pick<ChatConversation, 'id' | 'novelId' | 'permanentAttachments'>,
  attachment: ChatAttachmentRef,
): Promise<void> {
  const { id: conversationId, permanentAttachments: shown = [] } = conversation;
  const isPinned = isAmong(shown, attachment);
  if (!isPinned) await offerNovel(talk, conversation, attachment);
  const change = async () => {
    const { data } = await bridge.chat.getConversation({ conversationId });
    const others = (data?.permanentAttachments ?? []).filter((other) => !isSameAttachment(other, attachment));
    const permanentAttachments = isPinned ? others : [...others, attachment];
    await bridge.chat.updateConversation({ conversationId, data: { permanentAttachments } });
  };
  pinning = pinning.then(() => talk.attempt(change));
  await pinning;
}
