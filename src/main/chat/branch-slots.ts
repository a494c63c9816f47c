import { type ChatBranch, ChatBranchSlot, type ChatMessage } from '#shared/records/chat';
import { type BranchTree, isVisibleMessage } from './branch-tree';

/** The branches that leave one parent branch after the same message. */
interface BranchSlotGroup {
  parentBranch: ChatBranch;
  forkedFromMessageId: string | null;
  childBranches: ChatBranch[];
}

/** The places in a branch where the writer can switch to another continuation, from top to bottom. */
export function buildBranchSlots(tree: BranchTree, shownBranchId: string): ChatBranchSlot[] {
  const shownBranch = new ShownBranch(tree, shownBranchId);
  const indexById = new Map(shownBranch.visible.map(({ id }, index) => [id, index]));
  const placeOf = ({ anchorMessageId }: ChatBranchSlot) => indexById.get(anchorMessageId)!;
  return tree
    .lineage(shownBranchId)
    .flatMap((branch) => groupBranchSlotCandidates(tree, branch))
    .flatMap((group) => shownBranch.buildSlot(group) ?? [])
    .sort((a, b) => placeOf(a) - placeOf(b) || a.slotId.localeCompare(b.slotId));
}

function buildBranchSlotId(parentBranchId: string, forkedFromMessageId: string | null): string {
  return `${parentBranchId}:${forkedFromMessageId ?? 'root'}`;
}

function groupBranchSlotCandidates(tree: BranchTree, parentBranch: ChatBranch): BranchSlotGroup[] {
  const groups = new Map<string | null, BranchSlotGroup>();
  for (const child of tree.childrenOf(parentBranch.id)) {
    const { forkedFromMessageId } = tree.origin(child.id);
    const group = groups.get(forkedFromMessageId);
    if (group) group.childBranches.push(child);
    else groups.set(forkedFromMessageId, { parentBranch, forkedFromMessageId, childBranches: [child] });
  }
  return [...groups.values()];
}

/** The branch that the page shows. Finds the message at which each switch stands. */
class ShownBranch {
  private readonly full: ChatMessage[];
  private readonly lineage: ChatBranch[];
  readonly visible: ChatMessage[];

  constructor(
    private readonly tree: BranchTree,
    private readonly branchId: string,
  ) {
    this.full = tree.history(branchId);
    this.visible = tree.visibleHistory(branchId);
    this.lineage = tree.lineage(branchId);
  }

  buildSlot(group: BranchSlotGroup): ChatBranchSlot | null {
    const { parentBranch, forkedFromMessageId } = group;
    const variantBranchIds = this.listVariants(group);
    if (variantBranchIds.length < 2) return null;
    const next = this.lineage[this.lineage.indexOf(parentBranch) + 1];
    const isForkedHere = next && this.tree.origin(next.id).forkedFromMessageId === forkedFromMessageId;
    const candidate = isForkedHere ? next.id : parentBranch.id;
    const selectedVariantBranchId = variantBranchIds.includes(candidate) ? candidate : variantBranchIds[0]!;
    const anchor = this.findAnchor(group, selectedVariantBranchId);
    if (!anchor) return null;
    return ChatBranchSlot.parse({
      slotId: buildBranchSlotId(parentBranch.id, forkedFromMessageId),
      anchorMessageId: anchor.id,
      variantBranchIds,
      selectedVariantBranchId,
    });
  }

  /**
   * The continuations to choose from. Empty branches are left out, except the shown one: the writer needs a way back
   * from it.
   */
  private listVariants({ parentBranch, forkedFromMessageId, childBranches }: BranchSlotGroup): string[] {
    const ownMessages = this.tree.ownMessages(parentBranch.id);
    const fork = ownMessages.findIndex(({ id }) => id === forkedFromMessageId);
    // The parent is a choice too if it has the message at the fork and continues after it.
    const isInParent = forkedFromMessageId === null || fork >= 0;
    const parentContinues = isInParent && ownMessages.slice(fork + 1).some(isVisibleMessage);
    const variants = childBranches.filter(
      ({ id }) => id === this.branchId || this.tree.ownMessages(id).some(isVisibleMessage),
    );
    return [...(parentContinues || parentBranch.id === this.branchId ? [parentBranch] : []), ...variants].map(
      ({ id }) => id,
    );
  }

  /** The message that shows the switch: the first of the selected continuation, or else the one before it. */
  private findAnchor(
    { parentBranch, forkedFromMessageId }: BranchSlotGroup,
    selected: string,
  ): ChatMessage | undefined {
    const ofSelected = ({ branchId }: ChatMessage) => branchId === selected;
    if (forkedFromMessageId === null) return this.visible.find(ofSelected) ?? this.visible[0];
    const fork = this.full.findIndex(({ id }) => id === forkedFromMessageId);
    const after = this.full.slice(fork + 1).filter(isVisibleMessage);
    const first = after.find(ofSelected);
    // The shown branch may have left the parent before this fork.
    if (fork < 0) return selected === parentBranch.id ? undefined : first;
    const forkedAt = this.full[fork]!;
    return first ?? (isVisibleMessage(forkedAt) ? forkedAt : after[0]);
  }
}
