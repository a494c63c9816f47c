/*
 * Changes a stored conversation by rewriting one message or by deleting from a message onwards.
 * Both operations accept only questions and answers, and read the branch tree to find what else is
 * affected in other branches. Their checks come before the first write, and the writes share one
 * transaction, so a failure leaves the conversation as it was.
 */
import type {
  ChatConversation,
  ChatDeleteFromMessageResult,
  ChatMessage,
  ChatMessageMetadata,
} from '#shared/records/chat';
import type { Database } from '../storage/database';
import { planDeletion } from './deletion-plan';
import { findMessage } from './forks';
import { type ChatStores, readBranchTree } from './stores';

type Edited = NonNullable<ChatMessageMetadata['edited']>;

/**
 * Keeps the other metadata and replaces an earlier edit mark, so only the latest edit is recorded.
 * Missing metadata spreads to nothing.
 */
export function buildEditedMetadata(
  metadata: ChatMessageMetadata | null | undefined,
  { kind, sourceMessageId = null }: Pick<Edited, 'kind' | 'sourceMessageId'>,
): ChatMessageMetadata {
  return { ...metadata, edited: { editedAt: new Date().toISOString(), kind, sourceMessageId } };
}

/**
 * Edits a message in place, with the copies of a question that other branches store: a copy with another text would
 * show as a second question. Returns the changed messages, this one first.
 */
export function editMessageInPlace(
  db: Database,
  stores: ChatStores,
  messageId: string,
  text: string,
): ChatMessage[] {
  const message = findMessage(stores, messageId);
  if (!isQuestionOrAnswer(message)) throw new Error('Only user or assistant messages can be edited.');
  const content = text?.trim();
  if (!content) throw new Error('Chat message cannot be empty.');
  // Unchanged text writes nothing: the message gets no edit mark and the conversation is not
  // marked as changed. Typing " Hi " over "Hi" ends here, since the text is trimmed first.
  if (content === message.content) return [message];

  const { messagesModel, conversationsModel } = stores;
  const metadataJson = buildEditedMetadata(message.metadataJson, { kind: 'in_place' });
  return db.transaction(() => {
    const copies = findHiddenCopies(stores, message);
    conversationsModel.markChanged(message.conversationId);
    // Only the message itself gets the edit mark. The copies take over the text and keep their own
    // metadata.
    return [
      messagesModel.update(messageId, { content, metadataJson }),
      ...copies.map((id) => messagesModel.update(id, { content })),
    ];
  });
}

/**
 * Looks for branches forked from this very question that store it again as their first own
 * message. If two branches fork from q1 and only one holds a hidden copy, q5, the result is
 * ["q5"]; the empty list given for the other disappears in flatMap.
 */
function findHiddenCopies(stores: ChatStores, { id: messageId, conversationId, role }: ChatMessage) {
  if (role !== 'user') return [];
  const tree = readBranchTree(stores, conversationId);
  return tree.branches.flatMap(({ id }) => {
    const { forkedFromMessageId, dedupeFirstOwnMessageId } = tree.origin(id);
    return forkedFromMessageId === messageId ? (dedupeFirstOwnMessageId ?? []) : [];
  });
}

/** Deletes a message and everything that follows it, with the branches that depend on it. */
export function deleteFromMessage(
  db: Database,
  stores: ChatStores,
  messageId: string,
  isGenerating: (conversationId: string) => boolean,
): ChatDeleteFromMessageResult & { conversation: ChatConversation } {
  // Planning only reads, so refusing afterwards, while an answer is being generated, has changed
  // nothing.
  const plan = planDeleteFromMessage(stores, messageId);
  const { conversationId } = plan;
  if (isGenerating(conversationId)) throw new Error('Cannot delete chat history while it is generating.');
  return db.transaction(() => {
    // This list is empty when the message's whole branch goes, because the plan then names the
    // branch in place of its messages.
    stores.messagesModel.deleteMany([...plan.deletedMessageIds]);
    stores.branchesModel.deleteMany([...plan.deletedBranchIds]);
    // The next branch was chosen from those that survive the deletion, so the conversation does
    // not point to a deleted one.
    return {
      conversation: stores.conversationsModel.setActiveBranch(conversationId, plan.nextActiveBranchId),
      activeBranchId: plan.nextActiveBranchId,
      anchorMessageId: plan.anchorMessageId,
      deletedBranchIds: [...plan.deletedBranchIds],
    };
  });
}

/**
 * Planning also throws when the message is not in the visible history of the active branch, so a
 * message of another branch can be deleted only if the active one shows it.
 */
function planDeleteFromMessage(stores: ChatStores, messageId: string) {
  const message = findMessage(stores, messageId);
  if (!isQuestionOrAnswer(message)) throw new Error('Only user or assistant messages can be deleted.');
  const { conversationId } = message;
  const conversation = stores.conversationsModel.getOne(conversationId);
  if (!conversation) throw new Error('Chat conversation not found.');
  return { conversationId, ...planDeletion(readBranchTree(stores, conversationId), conversation, message) };
}

function isQuestionOrAnswer({ role }: ChatMessage): boolean {
  return role === 'user' || role === 'assistant';
}
