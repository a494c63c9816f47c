import { Stack } from '@mui/material';
import { useEffect, useRef } from 'react';
import { EditedMessage, type EditedMessageProps } from './EditedMessage';
import { NewMessage, type NewMessageProps } from './NewMessage';
import { useChatDraft } from './use-chat-draft';

type ChatComposerProps = NewMessageProps & {
  /** Null for a new chat, which is created with its first message. */
  conversationId: string | null;
  /** The message that is being edited. It replaces the draft in the composer; the draft is kept. */
  edit: EditedMessageProps | null;
};

/** The field for a new message, or for an old one that is being edited. */
export function ChatComposer({ conversationId, edit, ...props }: ChatComposerProps) {
  const composed = useChatDraft({ conversationId, novelId: props.novelId });
  const wasEditing = useRef(false);
  useEffect(() => {
    wasEditing.current = edit !== null;
  });
  return (
    <Stack spacing={1}>
      {edit ? (
        <EditedMessage key={edit.editSession.messageId} {...edit} />
      ) : (
        <NewMessage {...props} composed={composed} autoFocus={wasEditing.current} />
      )}
    </Stack>
  );
}
