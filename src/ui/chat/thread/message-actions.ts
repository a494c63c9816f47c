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
 * The buttons at each message. `latest` always has the newest state of the chat, which changes while an action waits for
 * the program or the writer.
 */
export function buildMessageActions(latest: {
  readonly current: ThreadData & { editing: ReturnType<typeof useEditing> };
}) {
  /**
   * The message as it is stored, with its final id and text, once it is loaded again. Undefined if it was a failed reply,
   * which is gone.
   */
  async function findStored(shown: ChatMessage) {
    const { messages, untilStored } = latest.current;
    const index = messages.indexOf(shown);
    await untilStored();
    return latest.current.messages[index];
  }

  /** Keeps the last message that an action does not change at its place on the screen. */
  function keepInPlace(message: ChatMessage | undefined, { followsEnd = false } = {}) {
    latest.current.scrollAnchor.current?.hold({
      selectors: message ? [messageSelector(message.id)] : [],
      followsEnd,
      scrollsIntoView: true,
      // The pressed button may disappear with its message.
      focus: '[data-chat-message-id][tabindex="0"]',
    });
  }

  let isRegenerating = false;
  async function onRegenerate(shown: ChatMessage) {
    // A double click must not ask twice. The first click has no visible effect yet.
    if (isRegenerating) return;
    isRegenerating = true;
    try {
      const answer = await findStored(shown);
      if (answer) await regenerate(answer);
    } finally {
      isRegenerating = false;
    }
  }

  /** Asks the question of an answer again. The program decides whether the new answer gets a branch of its own. */
  async function regenerate(answer: ChatMessage) {
    const { messages, attempt, sendMessage } = latest.current;
    const question = messages.slice(0, messages.indexOf(answer)).findLast(({ role }) => role === 'user');
    keepInPlace(question, { followsEnd: true });
    const plan = await attempt(
      () => bridge.chat.prepareAssistantRegeneration({ messageId: answer.id }),
      'chat.editError',
    );
    if (!plan) return;
    const { branch, text, attachments, sourceAssistantMessageId, sourceUserMessageId } = plan.data;
    sendMessage({
      conversationId: answer.conversationId,
      branchId: branch.id,
      text,
      attachments,
      sourceAssistantMessageId,
      sourceUserMessageId,
      persistSelection: false,
    });
  }

  /** Deletes a message with everything that follows it. */
  async function onDelete(shown: ChatMessage) {
    const message = await findStored(shown);
    if (!message) return;
    const { messages, branchContent, ask, attempt, translate } = latest.current;
    const index = messages.indexOf(message);
    const laterIds = messages.slice(index + 1).map(({ id }) => id);
    const hasBranches = branchContent?.slots.some(({ anchorMessageId }) =>
      laterIds.includes(anchorMessageId),
    );
    const isSure = await ask({
      text: translate(`chat.message.deleteFromHere${hasBranches ? 'WithBranches' : 'CurrentPath'}`),
      yes: translate('chat.message.deleteFromHere'),
      isDestructive: true,
    });
    if (!isSure) return;
    keepInPlace(messages[index - 1]);
    await attempt(
      () => bridge.chat.deleteFromMessage({ messageId: message.id }),
      'chat.message.deleteFromHereError',
    );
  }

  /** Shows the next branch of a slot, or the one before. */
  async function onStepBranch(slot: ChatBranchSlot, step: 1 | -1) {
    const { variantBranchIds, selectedVariantBranchId, anchorMessageId, slotId } = slot;
    const next = variantBranchIds[variantBranchIds.indexOf(selectedVariantBranchId) + step];
    if (!next || !(await latest.current.editing.onCancelEdit())) return;
    const navigator = `[data-chat-branch-slot-id="${CSS.escape(slotId)}"]`;
    latest.current.scrollAnchor.current?.hold({
      selectors: [navigator, messageSelector(anchorMessageId)],
      focus: `${navigator} [data-step="${step}"]`,
    });
    latest.current.selectBranch(next);
  }

  async function onEdit(shown: ChatMessage) {
    const keys = holdKeys('field');
    const message = await findStored(shown);
    if (!message) return keys.end();
    await latest.current.editing.start(message);
    focusFieldWhenReady(editedFieldSelector(message.id), keys);
  }

  return { onEdit, onRegenerate, onDelete, onStepBranch };
}
