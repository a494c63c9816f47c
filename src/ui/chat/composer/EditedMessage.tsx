import { Box, Button, type ButtonProps, Tooltip, Typography } from '@mui/material';
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { useTranslate } from 'react-admin';
import { MessageField } from './MessageField';

/** `save` and `save_only` change the message in place. `save_regenerate` asks the changed question in a new branch. */
export type EditMode = 'save' | 'save_only' | 'save_regenerate';

export interface EditSession {
  messageId: string;
  role: 'user' | 'assistant';
  draftContent: string;
  messageNumber: number;
  /** The number of messages after the edited one. */
  affectedCount: number;
  isSubmitting: boolean;
}

export interface EditedMessageProps {
  novelId: string | null;
  editSession: EditSession;
  isSendDisabled: boolean;
  promptSelector: ReactNode;
  onEditChange: (text: string) => void;
  onCancelEdit: () => void;
  onJumpToOriginal: () => void;
  onSubmitEdit: (mode: EditMode) => void;
}

const texts = {
  user: {
    title: 'chat.composer.editingUserTitle',
    name: 'chat.composer.editingUserInputLabel',
    placeholder: 'chat.composer.editingUserPlaceholder',
    description: 'chat.composer.editingUserDescription',
  },
  assistant: {
    title: 'chat.composer.editingAssistantTitle',
    name: 'chat.composer.editingAssistantInputLabel',
    placeholder: 'chat.composer.editingAssistantPlaceholder',
    description: 'chat.composer.editingAssistantDescription',
  },
};

/** The selector for the text field of an edited message. */
export const editedFieldSelector = (messageId: string) => `[data-chat-edit="${messageId}"] .ProseMirror`;

/** The composer while an old message is being edited. */
export function EditedMessage(props: EditedMessageProps) {
  const { editSession, isSendDisabled, onEditChange, onSubmitEdit } = props;
  const { role, isSubmitting } = editSession;
  const translate = useTranslate();
  const [text, setText] = useState(editSession.draftContent);
  const isBlocked = !text.trim() || isSendDisabled || isSubmitting;
  const submit = (event: KeyboardEvent) => {
    if (!event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    if (isBlocked) return;
    if (!event.shiftKey) onSubmitEdit(role === 'user' ? 'save_regenerate' : 'save');
    else if (role === 'user') onSubmitEdit('save_only');
  };
  const save = (mode: EditMode) => ({ disabled: isBlocked, onClick: () => onSubmitEdit(mode) });
  return (
    <>
      <Banner {...props} />
      <div data-chat-edit={editSession.messageId}>
        <MessageField
          novelId={props.novelId}
          value={text}
          onChange={(next) => {
            setText(next);
            onEditChange(next);
          }}
          label={translate(texts[role].name)}
          placeholder={translate(texts[role].placeholder)}
          isDisabled={isSubmitting}
          autoFocus
          onModifiedEnter={submit}
        />
      </div>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', justifyContent: 'flex-end', gap: 1 }}>
        <Box sx={{ flexGrow: 1, minWidth: 0 }}>{props.promptSelector}</Box>
        <Button disabled={isSubmitting} onClick={props.onCancelEdit}>
          {translate('chat.message.cancel')}
        </Button>
        {role === 'user' ? (
          <>
            <SaveButton {...save('save_only')} label="chat.composer.saveOnly" shortcut="alternateShortcut" />
            <SaveButton
              {...save('save_regenerate')}
              variant="contained"
              label="chat.composer.saveAndRegenerate"
              shortcut="primaryShortcut"
            />
          </>
        ) : (
          <SaveButton
            {...save('save')}
            variant="contained"
            label="chat.message.save"
            shortcut="primaryShortcut"
          />
        )}
      </Box>
    </>
  );
}

function Banner({ editSession, onJumpToOriginal }: EditedMessageProps) {
  const { role, messageNumber, affectedCount } = editSession;
  const translate = useTranslate();
  const { title, description } = texts[role];
  return (
    <Box sx={{ px: 1.5, py: 1, borderRadius: 1, backgroundColor: 'action.hover' }}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <Typography variant="subtitle2" component="h3" sx={{ flexGrow: 1 }}>
          {translate(title)} · {translate('chat.composer.editingMessageReference', { number: messageNumber })}
        </Typography>
        <Button size="small" onClick={onJumpToOriginal} sx={{ height: 28, flexShrink: 0 }}>
          {translate('chat.composer.jumpToOriginal')}
        </Button>
      </Box>
      <Typography variant="caption" color="text.secondary" component="p">
        {affectedCount > 0
          ? translate(`${description}WithAffected`, { count: affectedCount })
          : translate(description)}
      </Typography>
    </Box>
  );
}

interface SaveButtonProps extends ButtonProps {
  label: string;
  shortcut: 'primaryShortcut' | 'alternateShortcut';
}

function SaveButton({ label, shortcut, ...button }: SaveButtonProps) {
  const translate = useTranslate();
  const text = translate(label);
  return (
    <Tooltip title={`${text} (${translate(`chat.composer.${shortcut}`)})`}>
      <span>
        <Button variant="outlined" {...button}>
          {text}
        </Button>
      </span>
    </Tooltip>
  );
}
