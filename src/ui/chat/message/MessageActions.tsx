import ContentCopy from '@mui/icons-material/ContentCopyOutlined';
import DeleteSweep from '@mui/icons-material/DeleteSweepOutlined';
import Edit from '@mui/icons-material/EditOutlined';
import InfoOutlined from '@mui/icons-material/InfoOutlined';
import Refresh from '@mui/icons-material/Refresh';
import Subject from '@mui/icons-material/Subject';
import { IconButton, Tooltip } from '@mui/material';
import { type ReactNode, useContext } from 'react';
import { useTranslate } from 'react-admin';
import type { ChatMessage } from '#shared/records/chat';
import { ChatGenerationInfoTooltip } from './ChatGenerationInfoTooltip';
import { ThreadActionsContext } from './thread-actions';
import { useCopyMessage } from './use-copy-message';

interface MessageActionsProps {
  message: ChatMessage;
  /** Whether the message is still being written. */
  isReply: boolean;
  canRegenerate: boolean;
}

export function MessageActions({ message, isReply, canRegenerate }: MessageActionsProps) {
  const translate = useTranslate();
  const { copyRich, copyMarkdown } = useCopyMessage(message);
  const thread = useContext(ThreadActionsContext);
  const isAssistant = message.role === 'assistant';
  const isFromWriterOrModel = isAssistant || message.role === 'user';
  const disabledReason = thread?.requiresPromptSelection && translate('chat.thread.promptMissingDescription');
  const isBlocked = thread?.isBusy || Boolean(disabledReason);
  const editLabel = translate(`chat.message.${isAssistant ? 'editAssistant' : 'editUser'}`);
  const regenerateLabel = translate('chat.message.regenerate');
  return (
    <>
      {isAssistant && (
        <Action
          label={translate('chat.message.generationInfo.button')}
          tooltip={<ChatGenerationInfoTooltip info={message.metadataJson?.generationInfo} />}
          disabled={isReply}
        >
          <InfoOutlined />
        </Action>
      )}
      {isFromWriterOrModel && (isReply || message.content.trim()) && (
        <>
          <Action label={translate('chat.message.copyRich')} disabled={isReply} onClick={copyRich}>
            <ContentCopy />
          </Action>
          <Action label={translate('chat.message.copyMarkdown')} disabled={isReply} onClick={copyMarkdown}>
            <Subject />
          </Action>
        </>
      )}
      {thread && isFromWriterOrModel && (
        <>
          <Action
            label={editLabel}
            tooltip={disabledReason || editLabel}
            disabled={isBlocked}
            onClick={() => thread.onEdit(message)}
          >
            <Edit />
          </Action>
          <Action
            label={translate('chat.message.deleteFromHere')}
            disabled={thread.isBusy}
            onClick={() => thread.onDelete(message)}
          >
            <DeleteSweep />
          </Action>
        </>
      )}
      {thread && canRegenerate && (
        <Action
          label={regenerateLabel}
          tooltip={disabledReason || regenerateLabel}
          disabled={isBlocked}
          onClick={() => thread.onRegenerate(message)}
        >
          <Refresh />
        </Action>
      )}
    </>
  );
}

interface ActionProps {
  label: string;
  tooltip?: ReactNode;
  disabled?: boolean;
  onClick?: () => void;
  children: ReactNode;
}

const Action = ({ label, tooltip = label, disabled, onClick, children }: ActionProps) => (
  <Tooltip title={disabled && tooltip === label ? '' : tooltip}>
    <span>
      <IconButton size="small" aria-label={label} disabled={disabled} onClick={onClick} sx={small}>
        {children}
      </IconButton>
    </span>
  </Tooltip>
);

const small = { width: 28, height: 28, '& svg': { fontSize: 16 } };
