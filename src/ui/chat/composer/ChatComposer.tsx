import { Stack } from '@mui/material';
import { useEffect, useRef } from 'react';
import { useSecondClick } from '../../kit/second-click';
import { EditedMessage, type EditedMessageProps } from './EditedMessage';
import { NewMessage, type NewMessageProps } from './NewMessage';
import { useChatDraft } from './use-chat-draft';

type ChatComposerProps = NewMessageProps & {
  /** None while the chat is still to begin. */
  conversationId: string | null;
  /** Takes the place of what is written for the chat, which waits meanwhile. */
  edit: EditedMessageProps | null;
};

/** Where the writer writes what is said next. */
export function ChatComposer({ conversationId, edit, ...props }: ChatComposerProps) {
  const composed = useChatDraft({ conversationId, novelId: props.novelId });
  const wasEditing = useRef(false);
  useEffect(() => {
    wasEditing.current = edit !== null;
  });
  return (
    <Stack spacing={1} {...useSecondClick(props.isStreaming)}>
      {edit ? (
        <EditedMessage key={edit.editSession.messageId} {...edit} />
      ) : (
        <NewMessage {...props} composed={composed} autoFocus={wasEditing.current} />
      )}
    </Stack>
  );
}
