import type { ChatBranch, ChatConversation, ChatMessage } from '#shared/records/chat';
import { BranchTree, isSpoken } from './branch-tree';

/** What deleting a message and all that follows it comes to. */
export interface DeleteFromMessagePlan {
  deletedMessageIds: Set<string>;
  /** Their messages go with them. */
  deletedBranchIds: Set<string>;
  nextActiveBranchId: string;
  /** The message before the deleted one. */
  anchorMessageId: string | null;
}

export function planDeletion(
  tree: BranchTree,
  conversation: ChatConversation,
  message: ChatMessage,
): DeleteFromMessagePlan {
  const activeBranchId = tree.branchById.has(conversation.activeBranchId ?? '')
    ? conversation.activeBranchId!
    : message.branchId;
  const shown = tree.spokenHistory(activeBranchId);
  const place = shown.findIndex(({ id }) => id === message.id);
  if (place < 0) throw new Error('Chat message not found in active branch history.');

  const deleted = findDeleted(tree, message);
  const left = new BranchTree(
    tree.branches.filter(({ id }) => !deleted.deletedBranchIds.has(id)),
    tree.messages.filter(({ id }) => !deleted.deletedMessageIds.has(id)),
  );
  return {
    ...deleted,
    nextActiveBranchId: resolveNextActiveBranchId(shown, left),
    anchorMessageId: shown[place - 1]?.id ?? null,
  };
}

/** The rest of the message's branch, and every branch that went on from something that is deleted. */
function findDeleted(tree: BranchTree, { id: messageId, branchId }: ChatMessage) {
  const own = tree.ownMessages(branchId);
  const from = own.findIndex(({ id }) => id === messageId);
  const { dedupeFirstOwnMessageId: hidden } = tree.origin(branchId);
  const staysEmpty = own.slice(0, from).every(({ id }) => id === hidden);
  const isWhole = staysEmpty && Boolean(tree.branchById.get(branchId)?.parentBranchId);
  const deletedBranchIds = new Set(isWhole ? [branchId] : []);
  const deletedMessageIds = new Set(isWhole ? [] : own.slice(from).map(({ id }) => id));

  const isCutOff = ({ id }: ChatBranch) => {
    const { parentBranchId, forkedFromMessageId } = tree.origin(id);
    return deletedBranchIds.has(parentBranchId ?? '') || deletedMessageIds.has(forkedFromMessageId ?? '');
  };
  let left = tree.branches.filter(({ id }) => !deletedBranchIds.has(id));
  for (let cutOff = left.filter(isCutOff); cutOff.length > 0; cutOff = left.filter(isCutOff)) {
    for (const { id } of cutOff) deletedBranchIds.add(id);
    left = left.filter(({ id }) => !deletedBranchIds.has(id));
  }
  return { deletedMessageIds, deletedBranchIds };
}

/** The branch that shows most of what was shown, and of those the one that goes on longest. */
function resolveNextActiveBranchId(shown: ChatMessage[], left: BranchTree): string {
  const candidates = left.branches.map(({ id }) => {
    const history = left.history(id).filter(isSpoken);
    return { id, common: countCommonPrefix(shown, history), length: history.length };
  });
  const [next] = candidates.sort((a, b) => b.common - a.common || b.length - a.length);
  if (!next) throw new Error('No surviving chat branches found after deletion.');
  return next.id;
}

function countCommonPrefix(one: ChatMessage[], other: ChatMessage[]): number {
  const difference = one.findIndex(({ id }, place) => id !== other[place]?.id);
  return difference < 0 ? one.length : difference;
}
