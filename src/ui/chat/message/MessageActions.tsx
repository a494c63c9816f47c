/*
 * Draws the row of buttons for one message and decides which of them appear and which are
 * disabled. Copying is handled by `useCopyMessage`, while edit, delete and regenerate pass the
 * message to the callbacks in `ThreadActionsContext`. The same context supplies the two flags that
 * block these requests.
 */
import ContentCopy from '@mui/icons-material/ContentCopyOutlined';
import DeleteSweep from '@mui/icons-material/DeleteSweepOutlined';
import Edit from '@mui/icons-material/EditOutlined';
import InfoOutlined from '@mui/icons-material/InfoOutlined';
import Refresh from '@mui/icons-material/Refresh';
import Subject from '@mui/icons-material/Subject';
import { type ComponentProps, useContext } from 'react';
import type { ChatMessage } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { IconAction } from '../IconAction';
import { ThreadActionsContext } from '../thread/message-actions';
import { ChatGenerationInfoTooltip } from './ChatGenerationInfoTooltip';
import { useCopyMessage } from './use-copy-message';

interface MessageActionsProps {
  message: ChatMessage;
  /**
   * Keeps the copy buttons in place, though disabled, even before any text has arrived. Once
   * writing is over, a message of nothing but whitespace has no copy buttons.
   */
  isBeingWritten: boolean;
  canRegenerate: boolean;
}

export function MessageActions({ message, isBeingWritten, canRegenerate }: MessageActionsProps) {
  const translate = useTexts();
  const { copyRich, copyMarkdown } = useCopyMessage(message);
  // The `!` checks nothing at run time: with a null context this destructuring throws, so render
  // the component only under a provider that has a value.
  const { onEdit, onDelete, onRegenerate, isBusy, requiresPromptSelection } =
    useContext(ThreadActionsContext)!;
  const isAssistant = message.role === 'assistant';
  const disabledReason = requiresPromptSelection && translate('chat.thread.promptMissingDescription');
  // Shared by edit and regenerate. Delete leaves it out and looks at `isBusy` alone, so it still
  // works while a prompt is missing. `disabledReason` is false when no prompt is needed, and `||`
  // turns that into undefined.
  const requestButton = { tooltip: disabledReason || undefined, disabled: isBusy || requiresPromptSelection };
  return (
    <>
      {isAssistant && (
        <Action
          icon={InfoOutlined}
          label={translate('chat.message.generationInfo.button')}
          tooltip={<ChatGenerationInfoTooltip info={message.metadataJson?.generationInfo} />}
          disabled={isBeingWritten}
        />
      )}
      {(isBeingWritten || message.content.trim()) && (
        <>
          <Action
            icon={ContentCopy}
            label={translate('chat.message.copyRich')}
            disabled={isBeingWritten}
            onClick={copyRich}
          />
          <Action
            icon={Subject}
            label={translate('chat.message.copyMarkdown')}
            disabled={isBeingWritten}
            onClick={copyMarkdown}
          />
        </>
      )}
      <Action
        {...requestButton}
        icon={Edit}
        label={translate(`chat.message.${isAssistant ? 'editAssistant' : 'editUser'}`)}
        onClick={() => onEdit(message)}
      />
      <Action
        icon={DeleteSweep}
        label={translate('chat.message.deleteFromHere')}
        disabled={isBusy}
        onClick={() => onDelete(message)}
      />
      {canRegenerate && (
        <Action
          {...requestButton}
          icon={Refresh}
          label={translate('chat.message.regenerate')}
          onClick={() => onRegenerate(message)}
        />
      )}
    </>
  );
}

/**
 * `sx` comes after the spread, so it replaces an `sx` from the caller.
 */
const Action = (props: ComponentProps<typeof IconAction>) => <IconAction {...props} sx={smallButton} />;

const smallButton = { width: 28, height: 28, '& svg': { fontSize: 16 } };
