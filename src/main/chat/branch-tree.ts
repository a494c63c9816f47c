import type { ChatBranch, ChatMessage } from '#shared/records/chat';

/** Where a branch really goes on. */
export interface EffectiveBranchOrigin {
  parentBranchId: string | null;
  /** The parent's message after which the branch goes on; none when it starts from the beginning. */
  forkedFromMessageId: string | null;
  /** The branch's own first message, when it only repeats the question that it was forked at. */
  dedupeFirstOwnMessageId: string | null;
}

export const isSpoken = ({ role }: ChatMessage) => role !== 'system';

/**
 * A conversation as a tree: nothing that was said is ever changed by saying it anew. An edited question, a second
 * answer or a fork begins a branch, which shows its parent up to the fork and then what was said in it.
 *
 * Branches and messages come in the order in which they were made.
 */
export class BranchTree {
  readonly branchById: ReadonlyMap<string, ChatBranch>;
  private readonly own = new Map<string, ChatMessage[]>();
  private readonly origins = new Map<string, EffectiveBranchOrigin>();
  private readonly histories = new Map<string, ChatMessage[]>();

  constructor(
    readonly branches: ChatBranch[],
    readonly messages: ChatMessage[],
  ) {
    this.branchById = new Map(branches.map((branch) => [branch.id, branch]));
    for (const branch of branches) this.own.set(branch.id, []);
    for (const message of messages) this.own.get(message.branchId)?.push(message);
  }

  ownMessages(branchId: string): ChatMessage[] {
    return this.own.get(branchId) ?? [];
  }

  /** All that the branch shows and a model is told, system messages included. */
  history(branchId: string): ChatMessage[] {
    return remembered(this.histories, branchId, () => this.buildHistory(branchId));
  }

  spokenHistory(branchId: string): ChatMessage[] {
    return this.history(branchId).filter(isSpoken);
  }

  origin(branchId: string): EffectiveBranchOrigin {
    return remembered(this.origins, branchId, () => this.findOrigin(branchId));
  }

  /** The branches from the root to this one. */
  lineage(branchId: string): ChatBranch[] {
    const branch = this.branchById.get(branchId);
    if (!branch) return [];
    const { parentBranchId } = this.origin(branchId);
    return [...(parentBranchId ? this.lineage(parentBranchId) : []), branch];
  }

  childrenOf(branchId: string): ChatBranch[] {
    return this.branches.filter(({ id }) => this.origin(id).parentBranchId === branchId);
  }

  private buildHistory(branchId: string): ChatMessage[] {
    const { parentBranchId, forkedFromMessageId, dedupeFirstOwnMessageId } = this.origin(branchId);
    const own = this.ownMessages(branchId).filter(({ id }) => id !== dedupeFirstOwnMessageId);
    if (!parentBranchId || !forkedFromMessageId) return own;
    const before = this.history(parentBranchId);
    const fork = before.findIndex(({ id }) => id === forkedFromMessageId);
    return [...(fork < 0 ? before : before.slice(0, fork + 1)), ...own];
  }

  /** A question that is asked once more is stored once more, so that its answer has one. It shows only once. */
  private findOrigin(branchId: string): EffectiveBranchOrigin {
    const branch = this.branchById.get(branchId);
    const parentBranchId = branch?.parentBranchId ?? null;
    const forkedFromMessageId = branch?.forkedFromMessageId ?? null;
    const stored = { parentBranchId, forkedFromMessageId, dedupeFirstOwnMessageId: null };
    const first = this.ownMessages(branchId).find(isSpoken);
    if (!parentBranchId || first?.role !== 'user') return stored;

    const edited = first.metadataJson?.edited;
    const isRepeated = ({ id, role, content }: ChatMessage) =>
      role === 'user' && content === first.content && (!edited || edited.sourceMessageId === id);
    const before = this.history(parentBranchId);
    const repeated = forkedFromMessageId
      ? before.find((message) => message.id === forkedFromMessageId && isRepeated(message))
      : before.findLast(isRepeated);
    if (!repeated) return stored;
    return {
      parentBranchId: forkedFromMessageId ? parentBranchId : repeated.branchId,
      forkedFromMessageId: repeated.id,
      dedupeFirstOwnMessageId: first.id,
    };
  }
}

function remembered<Value>(memory: Map<string, Value>, key: string, find: () => Value): Value {
  const known = memory.get(key);
  if (known) return known;
  const value = find();
  memory.set(key, value);
  return value;
}
