import { type ChatBranch, ChatBranchSlot, type ChatMessage } from '#shared/records/chat';
import { type BranchTree, isSpoken } from './branch-tree';

/** Branches that go on from the same place of one branch. */
interface BranchSlotGroup {
  parentBranch: ChatBranch;
  forkedFromMessageId: string | null;
  childBranches: ChatBranch[];
}

/** The places along a branch where the talk has more than one continuation, in the order of the talk. */
export function buildBranchSlots(tree: BranchTree, shownBranchId: string): ChatBranchSlot[] {
  const shown = new ShownBranch(tree, shownBranchId);
  const places = new Map(shown.visible.map(({ id }, place) => [id, place]));
  const placeOf = ({ anchorMessageId }: ChatBranchSlot) => places.get(anchorMessageId)!;
  return tree
    .lineage(shownBranchId)
    .flatMap((branch) => groupBranchSlotCandidates(tree, branch))
    .flatMap((group) => shown.slotOf(group) ?? [])
    .sort((a, b) => placeOf(a) - placeOf(b) || a.slotId.localeCompare(b.slotId));
}

export function buildBranchSlotId(parentBranchId: string, forkedFromMessageId: string | null): string {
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

class ShownBranch {
  private readonly full: ChatMessage[];
  private readonly lineage: ChatBranch[];
  readonly visible: ChatMessage[];

  constructor(
    private readonly tree: BranchTree,
    private readonly branchId: string,
  ) {
    this.full = tree.history(branchId);
    this.visible = tree.spokenHistory(branchId);
    this.lineage = tree.lineage(branchId);
  }

  slotOf(group: BranchSlotGroup): ChatBranchSlot | null {
    const { parentBranch, forkedFromMessageId } = group;
    const variantBranchIds = this.variantsOf(group);
    if (variantBranchIds.length < 2) return null;
    const next = this.lineage[this.lineage.indexOf(parentBranch) + 1];
    const leavesHere = next && this.tree.origin(next.id).forkedFromMessageId === forkedFromMessageId;
    const candidate = leavesHere ? next.id : parentBranch.id;
    const selectedVariantBranchId = variantBranchIds.includes(candidate) ? candidate : variantBranchIds[0]!;
    const anchor = this.anchorOf(group, selectedVariantBranchId);
    if (!anchor) return null;
    return ChatBranchSlot.parse({
      slotId: buildBranchSlotId(parentBranch.id, forkedFromMessageId),
      anchorMessageId: anchor.id,
      variantBranchIds,
      selectedVariantBranchId,
    });
  }

  /** Who says nothing is no alternative, except the branch that is shown: one must find the way back from it. */
  private variantsOf({ parentBranch, forkedFromMessageId, childBranches }: BranchSlotGroup): string[] {
    const own = this.tree.ownMessages(parentBranch.id);
    const fork = own.findIndex(({ id }) => id === forkedFromMessageId);
    const isInParent = forkedFromMessageId === null || fork >= 0;
    const parentGoesOn = isInParent && own.slice(fork + 1).some(isSpoken);
    const variants = childBranches.filter(
      ({ id }) => id === this.branchId || this.tree.ownMessages(id).some(isSpoken),
    );
    return [...(parentGoesOn || parentBranch.id === this.branchId ? [parentBranch] : []), ...variants].map(
      ({ id }) => id,
    );
  }

  /** The message at which the alternatives are offered: the first of the shown one, or the one that they follow. */
  private anchorOf(
    { parentBranch, forkedFromMessageId }: BranchSlotGroup,
    selected: string,
  ): ChatMessage | undefined {
    const ofSelected = ({ branchId }: ChatMessage) => branchId === selected;
    if (forkedFromMessageId === null) return this.visible.find(ofSelected) ?? this.visible[0];
    const fork = this.full.findIndex(({ id }) => id === forkedFromMessageId);
    const after = this.full.slice(fork + 1).filter(isSpoken);
    const first = after.find(ofSelected);
    if (fork < 0) return selected === parentBranch.id ? undefined : first;
    const forkedAt = this.full[fork]!;
    return first ?? (isSpoken(forkedAt) ? forkedAt : after[0]);
  }
}
