/*
 * Manages the edit of one message in a branch, from opening it to saving or discarding it. The
 * draft lives in the store behind `useOpenEdit`; the session is derived from it on each render,
 * and exists only while the edited message is among those of the talk. Starting another edit,
 * navigating away and Escape all pass through `leave`, which asks before changed text is lost.
 */
import { useEffect, useRef, useState } from 'react';
import type { ChatMessage } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import type { EditMode, EditSession } from '../composer/EditedMessage';
import { registerChatNavigationGuard } from '../navigation-guard';
import type { OpenTalk } from './changes';
import { useOpenEdit } from './open-edits';

type Talk = Omit<OpenTalk, 'editing'>;

/** One message at a time can be written anew. */
export function useEditing(branchId: string | null, talk: Talk) {
  const edit = useOpenEdit(branchId);
  const [isSubmitting, setSubmitting] = useState(false);
  const place = talk.messages.findIndex(({ id }) => id === edit.messageId);
  // If no message matches, `place` is -1 and this is undefined, which means that nothing is being
  // edited.
  const message = talk.messages[place];

  const leave = async () => {
    const { ask, translate } = talk;
    // Read from the store at the time of the call, because typing does not render this hook again.
    const isChanged = message && edit.readDraft() !== message.content;
    const question = {
      title: translate('chat.composer.discardDialogTitle'),
      text: translate('chat.composer.discardDialogDescription'),
      yes: translate('chat.composer.discardChanges'),
      no: translate('chat.composer.keepEditing'),
      isGrave: true,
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
    const isDone = await talk.attempt(async () => {
      // Asking anew happens even if the text is unchanged, while a plain save skips the bridge
      // call when only outer whitespace differs.
      if (mode === 'save_regenerate') await askAnew(talk, message, content);
      else if (content !== message.content.trim())
        await bridge.chat.updateMessage({ messageId: message.id, content });
      return true;
    }, 'chat.editError');
    setSubmitting(false);
    // The draft is dropped only after the work returned true, so a failed attempt leaves the text
    // open for another try.
    if (isDone) edit.write(null);
  };
  // For the second of five messages `place` is 1, which gives number 2 and three affected messages
  // after it.
  const session: EditSession | null = message
    ? {
        messageId: message.id,
        role: message.role === 'assistant' ? 'assistant' : 'user',
        draftContent: edit.readDraft(),
        messageNumber: place + 1,
        affectedCount: talk.messages.length - place - 1,
        isSubmitting,
      }
    : null;
  return {
    session,
    leave,
    submit,
    start: async ({ id: messageId, content: draft }: ChatMessage) => {
      // The earlier edit has to be left first, since this write replaces it. If the writer keeps
      // editing, nothing changes.
      if (await leave()) edit.write({ messageId, draft });
    },
    change: (draft: string) => {
      if (message) edit.write({ messageId: message.id, draft });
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
  // The guard is registered once and the key listener outlives renders, so both reach the current
  // `leave` through this ref.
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
