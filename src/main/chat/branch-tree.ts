import type { ChatBranch, ChatMessage } from '#shared/records/chat';

/**
 * The place at which a branch leaves its parent. It can differ from the stored one when the branch repeats a question.
 */
interface EffectiveBranchOrigin {
  parentBranchId: string | null;
  /** The last message that the branch takes over from its parent, or null when it takes over none. */
  forkedFromMessageId: string | null;
  /** The branch's first message, when it only repeats the question at which the branch was forked. It is not shown. */
  dedupeFirstOwnMessageId: string | null;
}

export const isVisibleMessage = ({ role }: ChatMessage) => role !== 'system';

/**
 * A conversation as a tree. Asking an edited question, asking for another answer or forking never changes old messages:
 * it starts a branch, which shows its parent's messages up to the fork and then its own. Branches and messages are
 * passed in the order of their creation.
 */
export class BranchTree {
  readonly branchById: ReadonlyMap<string, ChatBranch>;
  private readonly messagesByBranch = new Map<string, ChatMessage[]>();
  private readonly origins = new Map<string, EffectiveBranchOrigin>();
  private readonly histories = new Map<string, ChatMessage[]>();

  constructor(
    readonly branches: ChatBranch[],
    readonly messages: ChatMessage[],
  ) {
    this.branchById = new Map(branches.map((branch) => [branch.id, branch]));
    for (const branch of branches) this.messagesByBranch.set(branch.id, []);
    // When a deletion is planned, the messages of deleted branches are still among these.
    for (const message of messages) this.messagesByBranch.get(message.branchId)?.push(message);
  }

  ownMessages(branchId: string): ChatMessage[] {
    return this.messagesByBranch.get(branchId) ?? [];
  }

  /** The messages of the branch with those that it takes over from its parents, system messages included. */
  history(branchId: string): ChatMessage[] {
    return memoize(this.histories, branchId, () => this.buildHistory(branchId));
  }

  visibleHistory(branchId: string): ChatMessage[] {
    return this.history(branchId).filter(isVisibleMessage);
  }

  origin(branchId: string): EffectiveBranchOrigin {
    return memoize(this.origins, branchId, () => this.findOrigin(branchId));
  }

  /** The branch and its ancestors, the root first. */
  lineage(branchId: string): ChatBranch[] {
    const branch = this.branchById.get(branchId);
    if (!branch) return [];
    const { parentBranchId } = this.origin(branchId);
    return [...(parentBranchId ? this.lineage(parentBranchId) : []), branch];
  }

  childrenOf(branchId: string): ChatBranch[] {
    return this.branches.filter(({ id }) => this.origin(id).parentBranchId === branchId);
  }

  /** The first branch of the conversation, which is never deleted. */
  private get rootId(): string | null {
    return this.branches.find(({ parentBranchId }) => !parentBranchId)?.id ?? null;
  }

  private buildHistory(branchId: string): ChatMessage[] {
    const { parentBranchId, forkedFromMessageId, dedupeFirstOwnMessageId } = this.origin(branchId);
    const ownMessages = this.ownMessages(branchId).filter(({ id }) => id !== dedupeFirstOwnMessageId);
    if (!parentBranchId || !forkedFromMessageId) return ownMessages;
    const before = this.history(parentBranchId);
    const fork = before.findIndex(({ id }) => id === forkedFromMessageId);
    // The message at the fork may have been an answer that ended without any text. Such answers are deleted.
    return [...(fork < 0 ? before : before.slice(0, fork + 1)), ...ownMessages];
  }

  /**
   * Each branch with another answer stores its own copy of the question. The copy is recognised here, so that the
   * question shows only once.
   */
  private findOrigin(branchId: string): EffectiveBranchOrigin {
    const branch = this.branchById.get(branchId);
    const parentBranchId = branch?.parentBranchId ?? null;
    const forkedFromMessageId = branch?.forkedFromMessageId ?? null;
    const stored = { parentBranchId, forkedFromMessageId, dedupeFirstOwnMessageId: null };
    const first = this.ownMessages(branchId).find(isVisibleMessage);
    if (!parentBranchId || first?.role !== 'user') return stored;

    const edited = first.metadataJson?.edited;
    const isRepeated = ({ id, role, content }: ChatMessage) =>
      role === 'user' && content === first.content && (!edited || edited.sourceMessageId === id);
    const before = this.history(parentBranchId);
    const repeated = forkedFromMessageId
      ? before.find((message) => message.id === forkedFromMessageId && isRepeated(message))
      : before.findLast(isRepeated);
    // Branches with other answers to this question begin after it, so it stays in this branch. An edit may have given it
    // and an earlier wording the same text since.
    const isForked = this.branches.some((other) => other.forkedFromMessageId === first.id);
    // Another wording of the first question takes over nothing. It depends on no branch that can be deleted.
    if (!repeated || isForked)
      return forkedFromMessageId ? stored : { ...stored, parentBranchId: this.rootId };
    return {
      parentBranchId: forkedFromMessageId ? parentBranchId : repeated.branchId,
      forkedFromMessageId: repeated.id,
      dedupeFirstOwnMessageId: first.id,
    };
  }
}

function memoize<Value>(cache: Map<string, Value>, key: string, find: () => Value): Value {
  const cached = cache.get(key);
  if (cached) return cached;
  const value = find();
  cache.set(key, value);
  return value;
}
