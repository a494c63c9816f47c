/*
 * Composes the next chat message on top of a draft that lives in a store, not in component state,
 * so typing and attaching go through one `change` function and the render reads the result back.
 * Sending empties the draft first, then makes sure a chat exists, then hands text and attachments
 * to the thread, and puts them back if any step yields nothing. Pinned attachments belong to the
 * conversation and are kept apart from those of the draft. The same text and attachments also feed
 * the token estimate.
 */
import AttachFile from '@mui/icons-material/AttachFile';
import Send from '@mui/icons-material/Send';
import Stop from '@mui/icons-material/Stop';
import { Box, Button, IconButton, useMediaQuery } from '@mui/material';
import { useState } from 'react';
import type { ChatAttachmentRef } from '#shared/records/chat';
import { Tooltip } from '../../kit/look/Tooltip';
import { PromptSelector } from '../../prompts/choices/PromptSelector';
import { lowWindow } from '../low-window';
import { stopReply } from '../request-reply';
import { ContextUsage } from '../thread/ContextUsage';
import { offerNovelLink, togglePin } from '../thread/pinned-attachments';
import type { Thread } from '../thread/use-thread';
import { AttachmentChips } from './AttachmentChips';
import { includesAttachment, isSameAttachment, useAttachmentOptions } from './attachments';
import { ChatAttachmentPicker } from './ChatAttachmentPicker';
import { DraftEstimate } from './DraftEstimate';
import type { ChatDraft } from './drafts';
import { MessageField, returnToQuestion } from './MessageField';
import { useTokenEstimate } from './token-estimate';
import { restoreDraft, useChatDraft } from './use-chat-draft';

/**
 * Null means that there is no chat to use: sending then restores the draft, and attaching skips
 * the offer to link a novel.
 */
export type EnsureConversation = () => Promise<{ conversationId: string; branchId: string } | null>;

export interface NewMessageProps {
  thread: Thread;
  /** Creates the chat with its first message or attachment. Not needed in a window that always has one. */
  onEnsureConversation?: EnsureConversation;
}

/** The composer for the next message: its text and attachments, and the choice of prompt and model. */
export function NewMessage(props: NewMessageProps & { autoFocus: boolean }) {
  const { thread } = props;
  const { conversationId, conversation, branchId, novelId, choices, translate } = thread;
  // Without a conversation id the draft is stored under the novel, so this key changes once the
  // new chat has an id.
  const { draft, change } = useChatDraft({ conversationId, novelId });
  const isLow = useMediaQuery(lowWindow);
  const [isPicking, setPicking] = useState(false);
  const pinned = conversation?.permanentAttachments ?? [];
  // A draft can still hold something that is pinned as well. With A pinned and A and B in the
  // draft, only B remains here, so A is neither shown nor sent twice.
  const attached = draft.attachments.filter((attachment) => !includesAttachment(pinned, attachment));
  // The lists are loaded only once the picker is open or there is a chip that needs a label.
  const options = useAttachmentOptions(novelId, isPicking || attached.length + pinned.length > 0);
  const isSendDisabled = choices.isPromptMissing;
  const message = { text: draft.text.trim(), attachments: attached };

  // Stays null until both the conversation and its branch are known, because a message needs the
  // two ids.
  const chat = conversation && branchId ? { conversationId: conversation.id, branchId } : null;
  const ensureChat = async () => chat ?? (await props.onEnsureConversation?.()) ?? null;
  const onSend = async () => {
    // Enter calls this function too, so the state of the button is not enough of a guard.
    // Attachments without text are not sent.
    if (thread.isStreaming || isSendDisabled || !message.text) return;
    // Must come before the first await: what is typed while waiting then counts as a newer draft.
    // `message` still holds the values of this render.
    change({ text: '', attachments: [] });
    const target = await ensureChat();
    thread.scrollAnchor.current?.goToEnd();
    const isSent = target && (await thread.sendMessage({ ...target, ...message }));
    // Spreading a null target changes nothing, while a new chat's id replaces the null one, so the
    // text lands in the draft of that chat. If "Hi" fails after "there" was typed, the field shows
    // "Hi" and "there" on two lines.
    if (!isSent) restoreDraft({ conversationId, novelId, ...target }, message);
  };
  const attach = async (attachment: ChatAttachmentRef) => {
    // The writer may send the question while the chat is still being created.
    change(withAttachment(attachment));
    const target = await ensureChat();
    // A loaded conversation decides even when its novel is null; `??` would wrongly fall back to
    // the novel of the thread.
    const chatNovelId = conversation ? conversation.novelId : novelId;
    if (target) await offerNovelLink(thread, { id: target.conversationId, novelId: chatNovelId }, attachment);
  };
  const onTogglePin = (attachment: ChatAttachmentRef) => {
    // An attachment that is no longer pinned stays attached to the next message.
    change(includesAttachment(pinned, attachment) ? withAttachment(attachment) : without(attachment));
    // The conversation exists here, since `choice` passes this function on only when there is one.
    togglePin(thread, conversation!, attachment);
  };
  const choice = {
    options,
    pinned,
    attached,
    onToggle: (attachment: ChatAttachmentRef) =>
      includesAttachment(attached, attachment) ? change(without(attachment)) : void attach(attachment),
    onTogglePin: conversation ? onTogglePin : undefined,
  };

  const { promptId, modelConfig } = choices.requestOptions;
  // Before the chat exists the estimate is asked for the novel instead. With neither, the config
  // is null and no estimate runs.
  const owner = chat ?? (novelId ? { novelId } : null);
  const estimateConfig = owner && { ...owner, ...message, promptId, modelConfig };
  /** Changes when the same message may need another number of tokens. */
  const revision = [choices.modelsRevision, thread.messages.at(-1)?.id, JSON.stringify(pinned)].join();
  const draftEstimate = <DraftEstimate {...useTokenEstimate(estimateConfig, revision)} />;
  const placeholder =
    conversation?.kind === 'character' && conversation.characterName
      ? translate('chat.composer.characterPlaceholder', { name: conversation.characterName })
      : translate('chat.composer.placeholder');
  // During a reply Stop takes the place of Send, but Enter in the field still reaches `onSend`,
  // which returns early.
  return (
    <>
      <AttachmentChips {...choice} />
      <MessageField
        novelId={novelId}
        value={draft.text}
        onChange={(text) => change({ text })}
        label={placeholder}
        isDisabled={isSendDisabled}
        autoFocus={props.autoFocus}
        onEnter={onSend}
      />
      {isLow ? (
        <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr) auto', columnGap: 1 }}>
          {draftEstimate}
          <ContextUsage thread={thread} />
        </Box>
      ) : (
        draftEstimate
      )}
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <Tooltip title={translate('chat.composer.attach')}>
          <IconButton aria-label={translate('chat.composer.attachAria')} onClick={() => setPicking(true)}>
            <AttachFile />
          </IconButton>
        </Tooltip>
        <Box sx={{ flexGrow: 1, minWidth: 0 }}>
          <PromptSelector {...choices.selector} />
        </Box>
        {thread.isStreaming ? (
          <Button
            variant="outlined"
            startIcon={<Stop />}
            {...returnToQuestion}
            onClick={() => stopReply(conversationId!)}
          >
            {translate('chat.composer.abort')}
          </Button>
        ) : (
          <Button
            variant="contained"
            startIcon={<Send />}
            aria-label={translate('chat.composer.sendAria')}
            disabled={isSendDisabled}
            {...returnToQuestion}
            onClick={onSend}
          >
            {translate('chat.composer.send')}
          </Button>
        )}
      </Box>
      <ChatAttachmentPicker open={isPicking} onClose={() => setPicking(false)} {...choice} />
    </>
  );
}

/**
 * Returns only the attachments, which `change` merges into the draft as stored at that moment, so
 * text typed meanwhile is kept.
 */
const without = (attachment: ChatAttachmentRef) => (draft: ChatDraft) => ({
  attachments: draft.attachments.filter((other) => !isSameAttachment(other, attachment)),
});

/**
 * Removes an equal attachment before appending, so there are no duplicates: adding A to A, B gives
 * B, A.
 */
const withAttachment = (attachment: ChatAttachmentRef) => (draft: ChatDraft) => ({
  attachments: [...without(attachment)(draft).attachments, attachment],
});
