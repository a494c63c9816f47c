import { createContext } from 'react';
import type { ChatBranchSlot, ChatMessage } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { holdKeys } from '../../kit/keys/key-queue';
import { editedFieldSelector } from '../composer/EditedMessage';
import { messageSelector } from './scroll-anchor';
import type { useEditing } from './use-editing';
import type { ThreadData } from './use-thread';

/** The actions on the messages of the shown chat. */
export const ThreadActionsContext = createContext<ThreadActions | null>(null);

interface ThreadActions extends ReturnType<typeof buildMessageActions> {
  /** Whether a reply is being written or a message is being edited. */
  isBusy: boolean;
  /** Whether the writer must choose a prompt before anything can be asked. */
  requiresPromptSelection: boolean;
}

/**
 * Actions that change old messages. The remaining messages keep their place on the screen. The functions stay the same
 * while the chat changes, so that the messages do not render again.
 */
export function buildMessageActions(context: {
  readonly current: ThreadData & { editing: ReturnType<typeof useEditing> };
}) {
  const before = (message: ChatMessage) => {
    const { messages } = context.current;
    return messages.slice(0, messages.indexOf(message));
  };
  const hold = (message: ChatMessage | undefined) =>
    context.current.scrollAnchor.current?.hold({
      at: message ? [messageSelector(message.id)] : [],
      scrollsIntoView: true,
      // The pressed button may disappear with its message.
      focus: '[data-chat-message-id][tabindex="0"]',
    });

  /**
   * Waits until a new message is loaded with its final id and text. Undefined if it was a failed reply, which is gone.
   */
  const waitUntilStored = async (message: ChatMessage) => {
    const { messages, untilStored } = context.current;
    const index = messages.indexOf(message);
    await untilStored();
    return context.current.messages[index];
  };

  let isRegenerating = false;
  async function onRegenerate(answer: ChatMessage) {
    // A double click must not ask twice. The first click has no visible effect yet.
    if (isRegenerating) return;
    isRegenerating = true;
    await waitUntilStored(answer)
      .then((stored) => stored && regenerateAnswer(stored))
      .finally(() => {
        isRegenerating = false;
      });
  }

  async function regenerateAnswer(answer: ChatMessage) {
    const { attempt, sendMessage } = context.current;
    const { conversationId } = answer;
    hold(before(answer).findLast(({ role }) => role === 'user'));
    const plan = await attempt(
      () => bridge.chat.prepareAssistantRegeneration({ messageId: answer.id }),
      'chat.editError',
    );
    if (!plan) return;
    const { branch, text, attachments, sourceAssistantMessageId, sourceUserMessageId } = plan.data;
    const source = { sourceAssistantMessageId, sourceUserMessageId };
    sendMessage({
      conversationId,
      branchId: branch.id,
      text,
      attachments,
      ...source,
      persistSelection: false,
    });
  }

  async function onDelete(shownMessage: ChatMessage) {
    const message = await waitUntilStored(shownMessage);
    if (!message) return;
    const { messages, branchContent, ask, attempt, translate } = context.current;
    const later = messages.slice(messages.indexOf(message) + 1);
    const hasBranches = branchContent?.slots.some(({ anchorMessageId }) =>
      later.some(({ id }) => id === anchorMessageId),
    );
    const isSure = await ask({
      text: translate(`chat.message.deleteFromHere${hasBranches ? 'WithBranches' : 'CurrentPath'}`),
      yes: translate('chat.message.deleteFromHere'),
      isDestructive: true,
    });
    if (!isSure) return;
    hold(before(message).at(-1));
    await attempt(
      () => bridge.chat.deleteFromMessage({ messageId: message.id }),
      'chat.message.deleteFromHereError',
    );
  }

  async function onStepBranch(slot: ChatBranchSlot, step: 1 | -1) {
    const { variantBranchIds, selectedVariantBranchId, anchorMessageId, slotId } = slot;
    const next = variantBranchIds[variantBranchIds.indexOf(selectedVariantBranchId) + step];
    if (!next || !(await context.current.editing.onCancelEdit())) return;
    const navigator = `[data-chat-branch-slot-id="${CSS.escape(slotId)}"]`;
    context.current.scrollAnchor.current?.hold({
      at: [navigator, messageSelector(anchorMessageId)],
      focus: `${navigator} [data-step="${step}"]`,
    });
    context.current.selectBranch(next);
  }

  async function onEdit(shownMessage: ChatMessage) {
    // Keys wait for the text field of the message. `focusFieldWhenReady` replaces this wait by its own.
    const keys = holdKeys('field');
    const message = await waitUntilStored(shownMessage);
    if (!message) return keys.end();
    await context.current.editing.start(message);
    focusFieldWhenReady(editedFieldSelector(message.id));
  }

  return { onEdit, onRegenerate, onDelete, onStepBranch };
}
