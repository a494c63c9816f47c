/*
 * Turns the state of a thread into the props of the composer, and its events into actions on the
 * chat. Sending and attaching both go through `ensureChat` first, because there may be no
 * conversation yet and both need its id. A message under edit gets its own set of handlers, taken
 * from `thread.editing`. Both views share one prompt selector and are blocked alike while a prompt
 * is missing.
 */
import type { ChatAttachmentRef } from '#shared/records/chat';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { PromptSelector } from '../../prompts/choices/PromptSelector';
import { ChatComposer } from '../composer/ChatComposer';
import type { ChatDraft } from '../composer/drafts';
import type { EstimateConfig } from '../composer/token-estimate';
import { restoreDraft } from '../composer/use-chat-draft';
import { stopReply } from '../request-reply';
import { offerNovelLink, togglePin } from './pinned-attachments';
import { messageSelector } from './scroll-anchor';
import type { Thread } from './use-thread';

export type EnsureConversation = () => Promise<{ conversationId: string; branchId: string } | null>;

interface ThreadComposerProps {
  thread: Thread;
  onEnsureConversation?: EnsureConversation;
}

/** Connects the composer with the chat. */
export function ThreadComposer({ thread, onEnsureConversation }: ThreadComposerProps) {
  const { conversationId, conversation, branchId, choices, editing, translate } = thread;
  const novelId = useOpenNovelId() ?? conversation?.novelId ?? null;
  const chat = conversation && branchId ? { conversationId: conversation.id, branchId } : null;
  // Uses the shown chat if its conversation and branch are both known. Otherwise the parent is
  // asked for one, and without that callback the result is null.
  const ensureChat = async () => chat ?? (await onEnsureConversation?.()) ?? null;

  const send = async (message: ChatDraft) => {
    const target = await ensureChat();
    thread.scrollAnchor.current?.goToEnd();
    const isSent = target && (await thread.sendMessage({ ...target, ...message }));
    // `target` is spread last, so the text returns to the draft of the chat that was just ensured.
    // If there is none, it returns under the ids that were shown when sending began.
    if (!isSent) restoreDraft({ conversationId, novelId, ...target }, message);
  };
  const offer = async (attachment: ChatAttachmentRef) => {
    const target = await ensureChat();
    if (!target) return false;
    // A known conversation overrides the open novel, even when its own `novelId` is null, so the
    // question can still come up. Before a conversation is known the open novel counts, and then
    // `offerNovelLink` returns without asking.
    await offerNovelLink(thread, { novelId, ...conversation, id: target.conversationId }, attachment);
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
          onJumpToOriginal: () => thread.scrollAnchor.current?.show(messageSelector(session.messageId)),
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
  const { promptId, modelConfig } = choices.requestOptions;
  // Changes with the models, the last message or the pinned attachments, so that an estimate made
  // for an earlier state can be told from a current one.
  const revision = `${choices.modelsRevision} ${messages.at(-1)?.id} ${JSON.stringify(conversation?.permanentAttachments)}`;
  const asked = { promptId, modelConfig, revision };
  if (chat) return { ...chat, ...asked };
  // Without a chat the estimate rests on the novel alone; with neither there is nothing to
  // estimate for.
  return novelId ? { novelId, ...asked } : null;
}
