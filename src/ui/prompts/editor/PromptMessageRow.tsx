/*
 * Shows a message with its role, its text and the buttons to copy or delete it. Text and role are
 * each held by an autosave of their own, which supplies the value on screen and passes changes on
 * to the prompt. The controls therefore read the autosaved values, not the message, whose stored
 * values may lag behind. Deleting has to discard both autosaves before the message goes.
 */
import ContentCopy from '@mui/icons-material/ContentCopyOutlined';
import Delete from '@mui/icons-material/DeleteOutline';
import { Box, Button, Typography } from '@mui/material';
import { useNotify } from 'react-admin';
import { promptMessages } from '#shared/channels/prompts';
import type { PromptInput, PromptMessage } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { ChoiceButtons } from '../../kit/fields/ChoiceButtons';
import { focusAfterDeletion } from '../../kit/keys/focus-after-deletion';
import { useAutosave } from '../../kit/saving/autosave';
import { requestOf } from '../../kit/saving/unsent-requests';
import { DragHandle } from '../../kit/sorting/DragHandle';
import { MessageContentEditor } from './MessageContentEditor';
import type { PartChanges } from './use-prompt';

interface PromptMessageRowProps {
  message: PromptMessage;
  inputs: readonly PromptInput[];
  /**
   * The edits of the row end up here, as an update of a single field or as a removal.
   */
  changes: PartChanges<'messages'>;
  isReadOnly: boolean;
}

/**
 * Class name of the drag handle. The list of messages gets the same name, so that dragging starts
 * there and not in the text.
 */
export const messageHandle = 'message-drag-handle';

/** The selector for the text field of a message. */
export const contentOf = (messageId: string) => `[data-message="${messageId}"] .cm-content`;

/** One message with its role. The system message cannot be moved or deleted. */
export function PromptMessageRow({ message, inputs, changes, isReadOnly }: PromptMessageRowProps) {
  const translate = useTexts();
  const text = useTexts('prompts.messageEditor');
  const notify = useNotify();
  const isSystem = message.role === 'system';
  // Shared by both autosaves, so a failed text and a failed role give the same notice with their
  // own reason.
  const onFailure = (failure: string) =>
    notify('prompts.notices.messageFailed', { type: 'warning', messageArgs: { message: failure } });
  // The status key contains the id of the message, which keeps it apart from the other rows. The
  // key of the role differs as well, since both can have changes at the same time.
  const content = useAutosave({
    statusKey: `prompt-message-${message.id}`,
    stored: message.content,
    save: (content, undoGroupId) => changes.update(message.id, { content }, undoGroupId),
    // Describes the same update as a request and does not send it. It must carry the same field
    // and undo group as the call above.
    asRequest: (content, __undoGroupId) =>
      requestOf(promptMessages.update, message.id, { content, __undoGroupId }),
    onFailure,
  });
  // A click on a role is a finished choice, so it is saved without the delay that gathers
  // keystrokes.
  const role = useAutosave({
    statusKey: `prompt-message-role-${message.id}`,
    stored: message.role,
    delay: 0,
    save: (role, undoGroupId) => changes.update(message.id, { role }, undoGroupId),
    onFailure,
  });
  // Copies the text as it stands in the editor, including what is not saved yet.
  const copy = () =>
    navigator.clipboard.writeText(content.value).then(
      () => notify('prompts.notices.messageCopied', { type: 'info' }),
      () => notify('prompts.notices.messageNotCopied', { type: 'error' }),
    );
  // The focus is dealt with first, while the button that was clicked is still on the page. Both
  // autosaves are then discarded, or a waiting change could still be sent for a message that has
  // been removed.
  const remove = () => {
    focusAfterDeletion();
    content.discard();
    role.discard();
    changes.remove(message.id);
  };
  // Also labels the choices, so a role other than assistant reads as the writer's.
  const nameOf = (author: PromptMessage['role']) => text(author === 'assistant' ? 'aiRole' : 'userRole');
  // Follows the autosaved role, so the names of the group, the handle and the editor change as
  // soon as another role is chosen.
  const name = isSystem ? translate('prompts.instructionsTab.systemMessage') : nameOf(role.value);
  return (
    <Box
      role="group"
      aria-label={name}
      data-message={message.id}
      sx={{ py: 1, backgroundColor: 'background.paper' }}
    >
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1, mb: 1 }}>
        {isSystem && <Typography component="h3">{name}</Typography>}
        {!isSystem && !isReadOnly && <DragHandle className={messageHandle} label={text('move', { name })} />}
        {!isSystem && (
          <ChoiceButtons
            options={['user', 'assistant']}
            labelOf={nameOf}
            value={role.value}
            disabled={isReadOnly}
            onChange={role.change}
            aria-label={text('messageRole')}
            sx={{ height: 32 }}
          />
        )}
        <Button size="small" startIcon={<ContentCopy />} onClick={copy} sx={{ ml: 'auto', height: 32 }}>
          {text('copyButton_action_command')}
        </Button>
        {!isSystem && !isReadOnly && (
          <Button size="small" color="error" startIcon={<Delete />} onClick={remove} sx={{ height: 32 }}>
            {text('deleteButton_action_command')}
          </Button>
        )}
      </Box>
      <MessageContentEditor
        value={content.value}
        onChange={content.change}
        {...content.focusHandlers}
        label={name}
        isSystem={isSystem}
        inputs={inputs}
        isReadOnly={isReadOnly}
      />
    </Box>
  );
}
