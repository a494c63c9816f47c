import type { ChatBranch, ChatConversation, ChatMessage } from '#shared/records/chat';
import { BranchTree, isVisibleMessage } from './branch-tree';

/** The messages and branches to delete with a message, and the place to show afterwards. */
interface DeleteFromMessagePlan {
  deletedMessageIds: Set<string>;
  /** The branches to delete with all their messages. */
  deletedBranchIds: Set<string>;
  nextActiveBranchId: string;
  /** The message before the deleted one, to scroll to. */
  anchorMessageId: string | null;
}

export function planDeletion(
  tree: BranchTree,
  conversation: ChatConversation,
  message: ChatMessage,
): DeleteFromMessagePlan {
  // The database does not guarantee that the active branch exists.
  const activeBranchId = tree.branchById.has(conversation.activeBranchId ?? '')
    ? conversation.activeBranchId!
    : message.branchId;
  const shownMessages = tree.visibleHistory(activeBranchId);
  const index = shownMessages.findIndex(({ id }) => id === message.id);
  if (index < 0) throw new Error('Chat message not found in active branch history.');

  const deleted = findDeleted(tree, message);
  const remainingTree = new BranchTree(
    tree.branches.filter(({ id }) => !deleted.deletedBranchIds.has(id)),
    tree.messages.filter(({ id }) => !deleted.deletedMessageIds.has(id)),
  );
  return {
    ...deleted,
    nextActiveBranchId: resolveNextActiveBranchId(shownMessages, remainingTree),
    anchorMessageId: shownMessages[index - 1]?.id ?? null,
  };
}

/** The later messages of the branch, and all branches that were forked from a deleted message or branch. */
function findDeleted(tree: BranchTree, { id: messageId, branchId }: ChatMessage) {
  const ownMessages = tree.ownMessages(branchId);
  const from = ownMessages.findIndex(({ id }) => id === messageId);
  const { dedupeFirstOwnMessageId: hiddenQuestionId } = tree.origin(branchId);
  const becomesEmpty = ownMessages.slice(0, from).every(({ id }) => id === hiddenQuestionId);
  const deletesBranch = becomesEmpty && Boolean(tree.branchById.get(branchId)?.parentBranchId);
  const deletedBranchIds = new Set(deletesBranch ? [branchId] : []);
  const deletedMessageIds = new Set(deletesBranch ? [] : ownMessages.slice(from).map(({ id }) => id));

  const isOrphaned = ({ id }: ChatBranch) => {
    const { parentBranchId, forkedFromMessageId } = tree.origin(id);
    return deletedBranchIds.has(parentBranchId ?? '') || deletedMessageIds.has(forkedFromMessageId ?? '');
  };
  // Every branch comes after its parent, so one pass also finds the branches of orphaned ones.
  for (const branch of tree.branches) if (isOrphaned(branch)) deletedBranchIds.add(branch.id);
  return { deletedMessageIds, deletedBranchIds };
}

/** The branch that has most in common with the one shown before, and of several the longest. */
function resolveNextActiveBranchId(shownMessages: ChatMessage[], remainingTree: BranchTree): string {
  const candidates = remainingTree.branches.map(({ id }) => {
    const history = remainingTree.history(id).filter(isVisibleMessage);
    return { id, common: countCommonPrefix(shownMessages, history), length: history.length };
  });
  const [next] = candidates.sort((a, b) => b.common - a.common || b.length - a.length);
  if (!next) throw new Error('No surviving chat branches found after deletion.');
  return next.id;
}

function countCommonPrefix(one: ChatMessage[], other: ChatMessage[]): number {
  const difference = one.findIndex(({ id }, index) => id !== other[index]?.id);
  return difference < 0 ? one.length : difference;
}
