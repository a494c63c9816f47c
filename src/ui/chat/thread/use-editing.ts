import { useEffect, useRef, useState } from 'react';
import type { ChatMessage } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { holdKeys } from '../../kit/keys/key-queue';
import { useWindowListeners } from '../../kit/window-events';
import { editedFieldSelector } from '../composer/EditedMessage';
import { registerChatNavigationGuard } from '../navigation-guard';
import { questionField } from '../question-field';
import { useOpenEdit } from './open-edits';
import { messageSelector } from './scroll-anchor';
import type { ThreadData } from './use-thread';

/** Edits one message of a branch at a time. */
export function useEditing(thread: ThreadData) {
  const { messages, scrollAnchor, ask, translate, attempt } = thread;
  const edit = useOpenEdit(thread.branchId);
  const [isSubmitting, setSubmitting] = useState(false);
  const index = messages.findIndex(({ id }) => id === edit.messageId);
  const message = messages[index];

  const onCancelEdit = async () => {
    const isChanged = message && edit.readDraft() !== message.content;
    const question = {
      title: translate('chat.composer.discardDialogTitle'),
      text: translate('chat.composer.discardDialogDescription'),
      yes: translate('chat.composer.discardChanges'),
      no: translate('chat.composer.keepEditing'),
      isDestructive: true,
    };
    if (isChanged && !(await ask(question))) return false;
    if (message) edit.write(null);
    return true;
  };
  useGuard(onCancelEdit, message !== undefined);

  return {
    /** Null while no message is edited. */
    editSession: message
      ? { message, messageNumber: index + 1, draftContent: edit.readDraft(), isSubmitting }
      : null,
    /** Resolves to false when the writer wants to go on editing. */
    onCancelEdit,
    onJumpToOriginal: () => scrollAnchor.current?.show(messageSelector(message!.id)),
    start: async ({ id: messageId, content: draft }: ChatMessage) => {
      if (await onCancelEdit()) edit.write({ messageId, draft });
    },
    onEditChange: (draft: string) => edit.write({ messageId: message!.id, draft }),
    /** Changes the message in place, or asks the changed question in a new branch. */
    async onSubmitEdit({ asksAgain }: { asksAgain: boolean }) {
      const content = edit.readDraft().trim();
      if (!message || !content || isSubmitting) return;
      // The field is disabled until the program has answered. The writer already types the next question.
      const keys = holdKeys('field');
      setSubmitting(true);
      const isDone = await attempt(async () => {
        if (asksAgain) await askInNewBranch(thread, message, content);
        else if (content !== message.content.trim())
          await bridge.chat.updateMessage({ messageId: message.id, content });
        return true;
      }, 'chat.editError');
      setSubmitting(false);
      if (isDone) edit.write(null);
      // The field for the next question takes the place of the edited one.
      const nextField = `${questionField(message.conversationId)}:not([data-chat-edit] *)`;
      const field = isDone ? nextField : editedFieldSelector(message.id);
      focusFieldWhenReady(field, keys);
    },
  };
}

/** Asks the changed question in a new branch. */
async function askInNewBranch({ sendMessage }: ThreadData, message: ChatMessage, text: string) {
  const { id: sourceUserMessageId, conversationId } = message;
  const { data } = await bridge.chat.editMessage({ messageId: sourceUserMessageId });
  const { branch, attachments } = data;
  sendMessage({ conversationId, branchId: branch.id, text, attachments, sourceUserMessageId });
}

/** Calls `cancelEdit` before another chat is shown, and when Escape is pressed. */
function useGuard(cancelEdit: () => Promise<boolean>, isEditing: boolean) {
  const latest = useRef(cancelEdit);
  latest.current = cancelEdit;
  useEffect(() => registerChatNavigationGuard(() => latest.current()), []);
  const leaveByKey = ({ key, target, defaultPrevented, isComposing }: KeyboardEvent) => {
    // Text editors call `preventDefault` for Escape without handling it.
    const isTaken = defaultPrevented && !(target as Element).closest('.ProseMirror');
    if (key !== 'Escape' || isTaken || isComposing) return false;
    cancelEdit();
    return true;
  };
  useWindowListeners({ keydown: leaveByKey }, { isOn: isEditing });
}
