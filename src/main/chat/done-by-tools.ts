import type { ChatToolInvocation } from '#shared/records/chat';
import { type ChatStores, readBranchTree } from './stores';

export const ABORTED = 'Tool execution aborted.';

/** What was done for one message, or for all that a branch shows, those of its parents included. */
export function listToolInvocations(
  stores: ChatStores,
  { branchId, messageId }: { branchId?: string; messageId?: string },
  isBeingWritten: (messageId: string) => boolean,
): ChatToolInvocation[] {
  const { branchesModel, toolInvocationsModel } = stores;
  const branch = branchId && !messageId ? branchesModel.getOne(branchId) : null;
  const shown = branch && readBranchTree(stores, branch.conversationId).history(branch.id);
  const invocations = shown
    ? toolInvocationsModel.listFor(shown.map(({ id }) => id))
    : toolInvocationsModel.list({ branchId, messageId }).data;
  return invocations.map((invocation) =>
    isOpen(invocation) && !isBeingWritten(invocation.messageId) ? interrupted(invocation) : invocation,
  );
}

export function isOpen({ status }: Pick<ChatToolInvocation, 'status'>): boolean {
  return status === 'preparing' || status === 'running';
}

/** The program was ended in the middle of it. */
function interrupted(invocation: ChatToolInvocation): ChatToolInvocation {
  return { ...invocation, status: 'canceled', error: ABORTED };
}
