import type { ChatBranch, ChatBranchSlot } from '#shared/records/chat';
import { groupBy } from '../records/collections';
import { type BranchTree, isVisibleMessage } from './branch-tree';

/** The fork of branches that take over no message from their parent. */
const START = 'root';

/**
 * The places in the shown branch where the writer can switch to another one, from top to bottom. Each is a fork on the
 * way from the root. It offers the parent, if that goes on after the fork, and the branches that begin there.
 */
export function buildBranchSlots(tree: BranchTree, shownBranchId: string): ChatBranchSlot[] {
  const slots: ChatBranchSlot[] = [];
  const shownIds = tree.visibleHistory(shownBranchId).map(({ id }) => id);
  const lineage = tree.lineage(shownBranchId);
  for (const [depth, parent] of lineage.entries()) {
    const forkOf = ({ id }: ChatBranch) => tree.origin(id).forkedFromMessageId ?? START;
    for (const [forkId, children] of groupBy(tree.childrenOf(parent.id), forkOf)) {
      const fork = shownIds.indexOf(forkId);
      // The shown branch may have left the parent before this fork.
      if (fork < 0 && forkId !== START) continue;
      const selected = children.find((child) => child === lineage[depth + 1]) ?? parent;
      // The fork is a message of the parent, so all messages of a child come after it.
      const messagesAfterFork = (branch: ChatBranch) => {
        const messages = tree.ownMessages(branch.id);
        return messages.slice(messages.findIndex(({ id }) => id === forkId) + 1);
      };
      // An empty branch is offered only while it is selected.
      const variants = [parent, ...children].filter(
        (branch) => branch === selected || messagesAfterFork(branch).some(isVisibleMessage),
      );
      // The switch stands at the message after the fork, or at the last message while nothing follows.
      const anchorMessageId = shownIds[fork + 1] ?? shownIds[fork];
      if (!anchorMessageId || variants.length < 2) continue;
      slots.push({
        slotId: `${parent.id}:${forkId}`,
        anchorMessageId,
        selectedVariantBranchId: selected.id,
        variantBranchIds: variants.map(({ id }) => id),
      });
    }
  }
  const placeOf = ({ anchorMessageId }: ChatBranchSlot) => shownIds.indexOf(anchorMessageId);
  return slots.sort((a, b) => placeOf(a) - placeOf(b) || a.slotId.localeCompare(b.slotId));
}
