import type { ChatAttachmentRef } from '#shared/records/chat';
import { useOpenNovelId } from '../../kit/refreshers';
import { PromptSelector } from '../../prompts/choices/PromptSelector';
import { ChatComposer } from '../composer/ChatComposer';
import type { ChatDraft } from '../composer/drafts';
import type { EstimateConfig } from '../composer/token-estimate';
import { returnToDraft } from '../composer/use-chat-draft';
import { stopReply } from '../replies';
import { offerNovel, togglePin } from './attaching';
import { messageSelector } from './reading-place';
import type { Thread } from './use-thread';

export type EnsureConversation = () => Promise<{ conversationId: string; branchId: string } | null>;

interface ThreadComposerProps {
  thread: Thread;
  onEnsureConversation?: EnsureConversation;
}

/** The composer of a chat: what is written there is said here. */
export function ThreadComposer({ thread, onEnsureConversation }: ThreadComposerProps) {
  const { conversationId, conversation, branchId, choices, editing, translate } = thread;
  const novelId = useOpenNovelId() ?? conversation?.novelId ?? null;
  const chat = conversation && branchId ? { conversationId: conversation.id, branchId } : null;
  const ensureChat = async () => chat ?? (await onEnsureConversation?.()) ?? null;

  const send = async (message: ChatDraft) => {
    const place = await ensureChat();
    thread.place.current?.goToEnd();
    const isSaid = place && (await thread.say({ ...place, ...message }));
    if (!isSaid) returnToDraft({ conversationId, novelId, ...place }, message);
  };
  const offer = async (attachment: ChatAttachmentRef) => {
    const place = await ensureChat();
    if (!place) return false;
    await offerNovel(thread, { novelId, ...conversation, id: place.conversationId }, attachment);
    return true;
  };
  const { session, change, submit, leave } = editing;
  const selector = <PromptSelector {...choices.selector} allowShrink minButtonWidth={0} />;
  const character = conversation?.kind === 'character' && conversation.characterName;
  return (
    <ChatComposer
      conversationId={conversationId}
      novelId={novelId}
      isStreaming={thread.isStreaming}
      isSendDisabled={choices.isPromptMissing}
      placeholder={
        character
          ? translate('chat.composer.characterPlaceholder', { name: character })
          : translate('chat.composer.placeholder')
      }
      promptSelector={selector}
      estimateConfig={estimateConfig(thread, chat, novelId)}
      permanentAttachments={conversation?.permanentAttachments ?? []}
      onAttachmentIntent={offer}
      onTogglePermanentAttachment={
        conversation ? (attachment) => togglePin(thread, conversation, attachment) : undefined
      }
      onSend={send}
      onAbort={() => conversation && stopReply(conversation.id)}
      edit={
        session && {
          novelId,
          editSession: session,
          isSendDisabled: choices.isPromptMissing,
          promptSelector: selector,
          onEditChange: change,
          onCancelEdit: () => void leave(),
          onJumpToOriginal: () => thread.place.current?.show(messageSelector(session.messageId)),
          onSubmitEdit: submit,
        }
      }
    />
  );
}

function estimateConfig(
  { choices, messages, conversation }: Thread,
  chat: { conversationId: string; branchId: string } | null,
  novelId: string | null,
): EstimateConfig | null {
  const { promptId, modelConfig } = choices.asked;
  const revision = `${choices.modelsRevision} ${messages.at(-1)?.id} ${JSON.stringify(conversation?.permanentAttachments)}`;
  const asked = { promptId, modelConfig, revision };
  if (chat) return { ...chat, ...asked };
  return novelId ? { novelId, ...asked } : null;
}
