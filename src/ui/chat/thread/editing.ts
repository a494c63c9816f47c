import { useEffect, useRef, useState } from 'react';
import type { ChatMessage } from '#shared/records/chat';
import { bridge } from '../../shell/bridge';
import type { EditMode, EditSession } from '../composer/EditedMessage';
import { registerChatNavigationGuard } from '../navigation-guard';
import type { OpenTalk } from './changes';
import { useOpenEdit } from './open-edits';

type Talk = Omit<OpenTalk, 'editing'>;

/** One message at a time can be written anew. */
export function useEditing(branchId: string | null, talk: Talk) {
  const [edit, setEdit] = useOpenEdit(branchId);
  const [isSubmitting, setSubmitting] = useState(false);
  const place = talk.messages.findIndex(({ id }) => id === edit?.message.id);
  const open = place >= 0 ? edit : null;

  const leave = async () => {
    const { ask, translate } = talk;
    const isChanged = open && open.draft !== open.message.content;
    const question = {
      title: translate('chat.composer.discardDialogTitle'),
      text: translate('chat.composer.discardDialogDescription'),
      yes: translate('chat.composer.discardChanges'),
      no: translate('chat.composer.keepEditing'),
      isGrave: true,
    };
    if (isChanged && !(await ask(question))) return false;
    setEdit(null);
    return true;
  };
  useGuard(leave, open !== null);

  const submit = async (mode: EditMode) => {
    const content = open?.draft.trim();
    if (!open || !content || isSubmitting) return;
    setSubmitting(true);
    const isDone = await talk.attempt(async () => {
      if (mode === 'save_regenerate') await askAnew(talk, open.message, content);
      else if (content !== open.message.content.trim())
        await bridge.chat.updateMessage({ messageId: open.message.id, content });
      return true;
    }, 'chat.editError');
    setSubmitting(false);
    if (isDone) setEdit(null);
  };
  const session: EditSession | null = open && {
    messageId: open.message.id,
    role: open.message.role === 'assistant' ? 'assistant' : 'user',
    draftContent: open.draft,
    messageNumber: place + 1,
    affectedCount: talk.messages.length - place - 1,
    isSubmitting,
  };
  return {
    session,
    leave,
    submit,
    start: async (message: ChatMessage) => {
      if (await leave()) setEdit({ message, draft: message.content });
    },
    change: (text: string) => {
      if (open) open.draft = text;
    },
  };
}

/** The question that was changed is asked in a branch of its own. */
async function askAnew({ say }: Talk, message: ChatMessage, text: string) {
  const { id: sourceUserMessageId, conversationId } = message;
  const { data } = await bridge.chat.editMessage({ messageId: sourceUserMessageId });
  const { branch, attachments } = data;
  say({ conversationId, branchId: branch.id, text, attachments, sourceUserMessageId });
}

/** Asked for by whatever would take the chat's place, and by Escape. */
function useGuard(leave: () => Promise<boolean>, isEditing: boolean) {
  const latest = useRef(leave);
  latest.current = leave;
  useEffect(() => registerChatNavigationGuard(() => latest.current()), []);
  useEffect(() => {
    if (!isEditing) return;
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, target, defaultPrevented } = event;
      // Texts keep the key from the browser, though they do nothing with it.
      const isTaken = defaultPrevented && !(target as Element).closest('.ProseMirror');
      if (key !== 'Escape' || isTaken) return;
      event.preventDefault();
      latest.current();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [isEditing]);
}
