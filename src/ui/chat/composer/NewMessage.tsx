import AttachFile from '@mui/icons-material/AttachFile';
import Send from '@mui/icons-material/Send';
import Stop from '@mui/icons-material/Stop';
import { Box, Button, IconButton, Tooltip } from '@mui/material';
import { type ReactNode, useState } from 'react';
import { useTranslate } from 'react-admin';
import type { ChatAttachmentRef } from '#shared/records/chat';
import { AttachmentChips } from './AttachmentChips';
import { includesAttachment, isSameAttachment, useAttachmentOptions } from './attachments';
import { ChatAttachmentPicker } from './ChatAttachmentPicker';
import { DraftEstimate } from './DraftEstimate';
import type { ChatDraft } from './drafts';
import { MessageField } from './MessageField';
import { type EstimateConfig, useTokenEstimate } from './token-estimate';
import type { useChatDraft } from './use-chat-draft';

export interface NewMessageProps {
  novelId: string | null;
  isStreaming: boolean;
  /** Whether sending is disabled, because the writer must choose a prompt first. */
  isSendDisabled: boolean;
  placeholder: string;
  /** The selector for prompt and model. */
  promptSelector: ReactNode;
  estimateConfig: EstimateConfig | null;
  /** The attachments that are sent with every message of the chat. */
  permanentAttachments: readonly ChatAttachmentRef[];
  /** Called before something is attached. Resolves to false when it must not be attached. */
  onAttachmentIntent: (attachment: ChatAttachmentRef) => Promise<boolean>;
  /** Undefined until the chat is created. */
  onTogglePermanentAttachment?: (attachment: ChatAttachmentRef) => void;
  onSend: (message: ChatDraft) => void;
  onAbort: () => void;
}

interface OwnProps extends NewMessageProps {
  composed: ReturnType<typeof useChatDraft>;
  autoFocus: boolean;
}

export function NewMessage(props: OwnProps) {
  const { composed, isStreaming, isSendDisabled, placeholder, permanentAttachments: pinned } = props;
  const { draft, change } = composed;
  const translate = useTranslate();
  const [isPicking, setPicking] = useState(false);
  const attached = draft.attachments.filter((attachment) => !includesAttachment(pinned, attachment));
  const options = useAttachmentOptions(props.novelId, isPicking || attached.length + pinned.length > 0);
  const { estimate, isEstimating } = useTokenEstimate(props.estimateConfig, {
    ...draft,
    attachments: attached,
  });

  const send = () => {
    const text = draft.text.trim();
    if (isStreaming || isSendDisabled || !text) return;
    composed.clear();
    props.onSend({ text, attachments: attached });
  };
  const toggle = async (attachment: ChatAttachmentRef) => {
    if (includesAttachment(attached, attachment)) change(without(attachment));
    else if (await props.onAttachmentIntent(attachment)) change(withAttachment(attachment));
  };
  const { onTogglePermanentAttachment } = props;
  const togglePin =
    onTogglePermanentAttachment &&
    ((attachment: ChatAttachmentRef) => {
      // An attachment that is no longer pinned stays attached to the next message.
      change(includesAttachment(pinned, attachment) ? withAttachment(attachment) : without(attachment));
      onTogglePermanentAttachment(attachment);
    });
  const choice = { attached, pinned, options, onToggle: toggle, onTogglePin: togglePin };
  return (
    <>
      <AttachmentChips {...choice} />
      <MessageField
        novelId={props.novelId}
        value={draft.text}
        onChange={(text) => change({ text })}
        label={placeholder}
        isDisabled={isSendDisabled}
        autoFocus={props.autoFocus}
        onEnter={send}
      />
      <DraftEstimate estimate={estimate} isEstimating={isEstimating} />
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <Tooltip title={translate('chat.composer.attach')}>
          <IconButton aria-label={translate('chat.composer.attachAria')} onClick={() => setPicking(true)}>
            <AttachFile />
          </IconButton>
        </Tooltip>
        <Box sx={{ flexGrow: 1, minWidth: 0 }}>{props.promptSelector}</Box>
        {isStreaming ? (
          <Button variant="outlined" startIcon={<Stop />} onClick={props.onAbort}>
            {translate('chat.composer.abort')}
          </Button>
        ) : (
          <Button
            variant="contained"
            startIcon={<Send />}
            aria-label={translate('chat.composer.sendAria')}
            disabled={isSendDisabled}
            onClick={send}
          >
            {translate('chat.composer.send')}
          </Button>
        )}
      </Box>
      <ChatAttachmentPicker open={isPicking} onClose={() => setPicking(false)} {...choice} />
    </>
  );
}

const without = (attachment: ChatAttachmentRef) => (draft: ChatDraft) => ({
  attachments: draft.attachments.filter((other) => !isSameAttachment(other, attachment)),
});

const withAttachment = (attachment: ChatAttachmentRef) => (draft: ChatDraft) => ({
  attachments: [...without(attachment)(draft).attachments, attachment],
});
