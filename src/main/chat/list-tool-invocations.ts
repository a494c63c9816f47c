import type { ChatToolInvocation } from '#shared/records/chat';
import { type ChatStores, readBranchTree } from './stores';

export const ABORTED = 'Tool execution aborted.';

/** The tool invocations of one message, or of all messages that a branch shows, those of its parents included. */
export function listToolInvocations(
  stores: ChatStores,
  { branchId, messageId }: { branchId?: string; messageId?: string },
  isMessageRunning: (messageId: string) => boolean,
): ChatToolInvocation[] {
  const { branchesModel, toolInvocationsModel } = stores;
  const branch = branchId && !messageId ? branchesModel.getOne(branchId) : null;
  const history = branch && readBranchTree(stores, branch.conversationId).history(branch.id);
  const invocations = history
    ? toolInvocationsModel.list({ messageId: history.map(({ id }) => id) })
    : toolInvocationsModel.list({ branchId, messageId });
  return invocations.data.map((invocation) =>
    isRunning(invocation) && !isMessageRunning(invocation.messageId) ? asInterrupted(invocation) : invocation,
  );
}

export function isRunning({ status }: Pick<ChatToolInvocation, 'status'>): boolean {
  return status === 'preparing' || status === 'running';
}

/** The program must have ended during the call: it is stored as running, but nobody is writing its answer. */
function asInterrupted(invocation: ChatToolInvocation): ChatToolInvocation {
  return { ...invocation, status: 'canceled', error: ABORTED };
}
