/*
 * Replaces the composer while a message is being edited, with a banner above the field and the
 * buttons below it. The edit session in thread.editing holds the draft, and typing updates both it
 * and the local text. Saving passes no text, just whether the question is to be asked again. The
 * components here assert that a session exists, so they may be rendered only while one is open.
 */
import { Box, Button, type ButtonProps, Typography } from '@mui/material';
import { type KeyboardEvent, useState } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';
import { PromptSelector } from '../../prompts/choices/PromptSelector';
import type { Thread } from '../thread/use-thread';
import { MessageField } from './MessageField';

/**
 * The banner also appends "WithAffected" to a description, so each of these needs a second text
 * under that key.
 */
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

/**
 * Any role other than assistant gets the texts for a question.
 */
const textsOf = ({ editing }: Thread) =>
  texts[editing.editSession!.message.role === 'assistant' ? 'assistant' : 'user'];

/** The selector for the text field of an edited message. */
export const editedFieldSelector = (messageId: string) => `[data-chat-edit="${messageId}"] .ProseMirror`;

/** The composer while an old message is being edited. */
export function EditedMessage({ thread }: { thread: Thread }) {
  const { editing, choices, translate } = thread;
  const { message, draftContent, isSubmitting } = editing.editSession!;
  const isQuestion = message.role === 'user';
  // The draft is read just once, on mounting. ChatComposer uses the message id as the key, so
  // editing another message starts with a fresh state.
  const [text, setText] = useState(draftContent);
  // Holds for both buttons and for the shortcuts. Text of nothing but spaces counts as empty, and
  // a deleted prompt blocks plain saving too.
  const disabled = !text.trim() || choices.isPromptMissing || isSubmitting;
  const save = () => editing.onSubmitEdit({ asksAgain: false });
  const askAgain = () => editing.onSubmitEdit({ asksAgain: true });
  /** Does what the main button does. With Shift, a question is saved without asking it again. */
  const submit = (event: KeyboardEvent) => {
    if (!event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    // An answer has a single action, so Ctrl+Enter saves it and Ctrl+Shift+Enter does nothing. For
    // a question, the first asks again and the second just saves.
    if (disabled || (event.shiftKey && !isQuestion)) return;
    if (isQuestion && !event.shiftKey) askAgain();
    else save();
  };
  return (
    <>
      <Banner thread={thread} />
      <div data-chat-edit={message.id}>
        <MessageField
          novelId={thread.novelId}
          value={text}
          onChange={(next) => {
            // The local text drives the field, and the session gets the same text as its draft.
            setText(next);
            editing.onEditChange(next);
          }}
          label={translate(textsOf(thread).name)}
          placeholder={translate(textsOf(thread).placeholder)}
          isDisabled={isSubmitting}
          autoFocus
          onModifiedEnter={submit}
        />
      </div>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', justifyContent: 'flex-end', gap: 1 }}>
        <Box sx={{ flexGrow: 1, minWidth: 0 }}>
          <PromptSelector {...choices.selector} />
        </Box>
        <Button disabled={isSubmitting} onClick={editing.onCancelEdit}>
          {translate('chat.message.cancel')}
        </Button>
        {isQuestion && (
          <SaveButton
            disabled={disabled}
            onClick={save}
            label="chat.composer.saveOnly"
            shortcut="alternateShortcut"
          />
        )}
        <SaveButton
          variant="contained"
          disabled={disabled}
          onClick={isQuestion ? askAgain : save}
          label={isQuestion ? 'chat.composer.saveAndRegenerate' : 'chat.message.save'}
          shortcut="primaryShortcut"
        />
      </Box>
    </>
  );
}

function Banner({ thread }: { thread: Thread }) {
  const { editing, messages, translate } = thread;
  const { messageNumber } = editing.editSession!;
  const { title, description } = textsOf(thread);
  // The number of messages after the edited one: with 10 messages and number 7 it is 3. For the
  // last message it is 0, and the description without a count is shown.
  const affectedCount = messages.length - messageNumber;
  return (
    <Box sx={{ px: 1.5, py: 1, borderRadius: 1, backgroundColor: 'action.hover' }}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <Typography variant="subtitle2" component="h3" sx={{ flexGrow: 1 }}>
          {translate(title)} · {translate('chat.composer.editingMessageReference', { number: messageNumber })}
        </Typography>
        <Button size="small" onClick={editing.onJumpToOriginal} sx={{ height: 28, flexShrink: 0 }}>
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
  /**
   * The end of a translation key. It just names the shortcut in the tooltip, while the keys
   * themselves are handled by `submit`.
   */
  shortcut: 'primaryShortcut' | 'alternateShortcut';
}

/**
 * The remaining button props come after the default variant, so the main button can replace
 * `outlined` by `contained`. The span is there for the tooltip: a disabled button fires no pointer
 * events, so without it the shortcut could not be shown while saving is impossible.
 */
function SaveButton({ label, shortcut, ...button }: SaveButtonProps) {
  const translate = useTexts();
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
