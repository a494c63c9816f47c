import { Stack } from '@mui/material';
import { useEffect, useRef } from 'react';
import { EditedMessage } from './EditedMessage';
import { NewMessage, type NewMessageProps } from './NewMessage';

/** The field for a new message, or for an old one that is being edited. The draft of the new one is kept meanwhile. */
export function ChatComposer(props: NewMessageProps) {
  const { editSession } = props.thread.editing;
  // The field of the edited message had the focus. The one for a new message takes it over.
  const wasEditing = useRef(false);
  useEffect(() => {
    wasEditing.current = editSession !== null;
  });
  return (
    <Stack spacing={1}>
      {editSession ? (
        <EditedMessage key={editSession.message.id} {...props} />
      ) : (
        <NewMessage {...props} autoFocus={wasEditing.current} />
      )}
    </Stack>
  );
}
