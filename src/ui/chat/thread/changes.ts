import type { TranslateFunction } from 'react-admin';
import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatBranchSlot, ChatMessage } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { enterNext } from '../../kit/enter';
import { holdKeys } from '../../kit/key-queue';
import type { useAttempt } from '../attempts';
import { editedField } from '../composer/EditedMessage';
import type { useQuestion } from '../question';
import type { useEditing } from './editing';
import { messageSelector, type ReadingPlace } from './reading-place';

/** A talk as it stands now, and what it can be asked to do. */
export interface OpenTalk {
  messages: readonly ChatMessage[];
  /** Resolves when all of them are as they are stored. */
  untilRead: () => Promise<void>;
  slots: readonly ChatBranchSlot[];
  place: { readonly current: ReadingPlace | null };
  /** Shows another branch of the chat. */
  selectBranch: (branchId: string) => void;
  say: (request: ChatSendRequest) => void;
  editing: Pick<ReturnType<typeof useEditing>, 'start' | 'leave'>;
  ask: ReturnType<typeof useQuestion>['ask'];
  attempt: ReturnType<typeof useAttempt>;
  translate: TranslateFunction;
}

/**
 * What the writer can do to a talk besides going on with it. What is left of it stays where it was on the screen. The
 * functions stay the same while the talk changes, so that its rows need not be drawn anew.
 */
export function buildChanges(talk: { readonly current: OpenTalk }) {
  const before = (message: ChatMessage) => {
    const { messages } = talk.current;
    return messages.slice(0, messages.indexOf(message));
  };
  const hold = (message: ChatMessage | undefined) =>
    talk.current.place.current?.hold({
      at: message ? [messageSelector(message.id)] : [],
      isRevealed: true,
      // The button that was pressed goes with its message.
      focus: '[data-chat-message-id][tabindex="0"]',
    });

  /** What was said last is read a moment later: with its own id, and all of its words. A reply that failed is gone then. */
  const asStored = async (message: ChatMessage) => {
    const { messages, untilRead } = talk.current;
    const place = messages.indexOf(message);
    await untilRead();
    return talk.current.messages[place];
  };

  let isAskedAnew = false;
  async function regenerate(answer: ChatMessage) {
    // A second click comes before the first has changed anything.
    if (isAskedAnew) return;
    isAskedAnew = true;
    await asStored(answer)
      .then((stored) => stored && askAnew(stored))
      .finally(() => {
        isAskedAnew = false;
      });
  }

  async function askAnew(answer: ChatMessage) {
    const { attempt, say } = talk.current;
    const { conversationId } = answer;
    hold(before(answer).findLast(({ role }) => role === 'user'));
    const plan = await attempt(
      () => bridge.chat.prepareAssistantRegeneration({ messageId: answer.id }),
      'chat.editError',
    );
    if (!plan) return;
    const { branch, text, attachments, sourceAssistantMessageId, sourceUserMessageId } = plan.data;
    const source = { sourceAssistantMessageId, sourceUserMessageId };
    say({ conversationId, branchId: branch.id, text, attachments, ...source, persistSelection: false });
  }

  async function deleteFrom(said: ChatMessage) {
    const message = await asStored(said);
    if (!message) return;
    const { messages, slots, ask, attempt, translate } = talk.current;
    const later = messages.slice(messages.indexOf(message) + 1);
    const hasBranches = slots.some(({ anchorMessageId }) => later.some(({ id }) => id === anchorMessageId));
    const isSure = await ask({
      text: translate(`chat.message.deleteFromHere${hasBranches ? 'WithBranches' : 'CurrentPath'}`),
      yes: translate('chat.message.deleteFromHere'),
      isGrave: true,
    });
    if (!isSure) return;
    hold(before(message).at(-1));
    await attempt(
      () => bridge.chat.deleteFromMessage({ messageId: message.id }),
      'chat.message.deleteFromHereError',
    );
  }

  async function stepBranch(slot: ChatBranchSlot, step: 1 | -1) {
    const { variantBranchIds, selectedVariantBranchId, anchorMessageId, slotId } = slot;
    const next = variantBranchIds[variantBranchIds.indexOf(selectedVariantBranchId) + step];
    if (!next || !(await talk.current.editing.leave())) return;
    const navigator = `[data-chat-branch-slot-id="${CSS.escape(slotId)}"]`;
    talk.current.place.current?.hold({
      at: [navigator, messageSelector(anchorMessageId)],
      focus: `${navigator} [data-step="${step}"]`,
    });
    talk.current.selectBranch(next);
  }

  async function edit(said: ChatMessage) {
    const keys = holdKeys('field');
    const message = await asStored(said);
    if (!message) return keys.end();
    await talk.current.editing.start(message);
    enterNext(editedField(message.id));
  }

  return { edit, regenerate, deleteFrom, stepBranch };
}
