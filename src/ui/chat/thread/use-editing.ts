import { useEffect, useRef, useState } from 'react';
import type { ChatMessage } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { useWindowListeners } from '../../kit/window-events';
import type { EditMode, EditSession } from '../composer/EditedMessage';
import { registerChatNavigationGuard } from '../navigation-guard';
import type { ThreadContext } from './message-actions';
import { useOpenEdit } from './open-edits';

type ContextWithoutEditing = Omit<ThreadContext, 'editing'>;

/** Edits one message of a branch at a time. */
export function useEditing(branchId: string | null, context: ContextWithoutEditing) {
  const edit = useOpenEdit(branchId);
  const [isSubmitting, setSubmitting] = useState(false);
  const index = context.messages.findIndex(({ id }) => id === edit.messageId);
  const message = context.messages[index];

  const leave = async () => {
    const { ask, translate } = context;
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
  useGuard(leave, message !== undefined);

  const submit = async (mode: EditMode) => {
    const content = edit.readDraft().trim();
    if (!message || !content || isSubmitting) return;
    setSubmitting(true);
    const isDone = await context.attempt(async () => {
      if (mode === 'save_regenerate') await askInNewBranch(context, message, content);
      else if (content !== message.content.trim())
        await bridge.chat.updateMessage({ messageId: message.id, content });
      return true;
    }, 'chat.editError');
    setSubmitting(false);
    if (isDone) edit.write(null);
  };
  const session: EditSession | null = message
    ? {
        messageId: message.id,
        role: message.role === 'assistant' ? 'assistant' : 'user',
        draftContent: edit.readDraft(),
        messageNumber: index + 1,
        affectedCount: context.messages.length - index - 1,
        isSubmitting,
      }
    : null;
  return {
    session,
    leave,
    submit,
    start: async ({ id: messageId, content: draft }: ChatMessage) => {
      if (await leave()) edit.write({ messageId, draft });
    },
    change: (draft: string) => {
      if (message) edit.write({ messageId: message.id, draft });
    },
  };
}

/** Asks the changed question in a new branch. */
async function askInNewBranch({ sendMessage }: ContextWithoutEditing, message: ChatMessage, text: string) {
  const { id: sourceUserMessageId, conversationId } = message;
  const { data } = await bridge.chat.editMessage({ messageId: sourceUserMessageId });
  const { branch, attachments } = data;
  sendMessage({ conversationId, branchId: branch.id, text, attachments, sourceUserMessageId });
}

/** Calls `leave` before another chat is shown, and when Escape is pressed. */
function useGuard(leave: () => Promise<boolean>, isEditing: boolean) {
  const latest = useRef(leave);
  latest.current = leave;
  useEffect(() => registerChatNavigationGuard(() => latest.current()), []);
  const leaveByKey = ({ key, target, defaultPrevented }: KeyboardEvent) => {
    // Text editors call `preventDefault` for Escape without handling it.
    const isTaken = defaultPrevented && !(target as Element).closest('.ProseMirror');
    if (key !== 'Escape' || isTaken) return false;
    leave();
    return true;
  };
  useWindowListeners({ keydown: leaveByKey }, { isOn: isEditing });
}
