import { eq } from 'drizzle-orm';
import type { ChatMessage, ChatToolInvocation } from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import type { Database } from '../storage/database';
import { undoHistoryTable } from '../storage/schema';
import type { BranchTree } from './branch-tree';
import { describeCalls, readVisibleNames } from './described-calls';
import { type ChatStores, readBranchTree } from './stores';
import type { ChatToolRegistry } from './tools';

interface CallSources extends ChatStores {
  toolRegistry: ChatToolRegistry;
}

interface Sources extends CallSources {
  db: Database;
}

/**
 * The messages of a branch as a model reads them. It is told what it had already changed when a reply has broken off, or when
 * the writer wants another answer to a question. It would make the same changes again otherwise.
 */
export function readMessagesForModel(
  sources: Sources,
  { conversationId, branchId }: { conversationId: string; branchId: string },
): LlmMessage[] {
  const tree = readBranchTree(sources, conversationId);
  const history = tree.history(branchId);
  let visibleNames: ReadonlySet<unknown> | undefined;
  const describeChanges = (calls: ChatToolInvocation[]) => {
    // Only chats of a novel have tools.
    const { novelId } = sources.conversationsModel.getOne(conversationId)!;
    visibleNames ??= readVisibleNames(sources.db, novelId!);
    return [ALREADY_CALLED, ...describeCalls(calls, visibleNames)];
  };
  const findChanges = (reply: ChatMessage) => {
    const own = tree.ownMessages(reply.branchId);
    const question = own.slice(0, own.indexOf(reply)).findLast(({ role }) => role === 'user');
    const calls = listEditingCalls(sources, [reply.id]);
    return { calls, standing: calls.filter(isStanding(sources.db, undoGroupOf(question))) };
  };
  const noteAfter = (message: ChatMessage): string[] => {
    const isLast = message === history.at(-1);
    if (message.role === 'user') {
      const former = isLast ? findReplies(tree, message) : [];
      const standing = former.flatMap((reply) => findChanges(reply).standing);
      return standing.length > 0 ? [ANOTHER_ANSWER, ...describeChanges(standing)] : [];
    }
    if (!isBrokenOff(message)) return [];
    const { calls, standing } = findChanges(message);
    if (standing.length > 0) return [BROKEN_OFF, ...describeChanges(standing)];
    if (calls.length > 0) return [BROKEN_OFF, 'I have undone what it had changed.'];
    return isLast ? [BROKEN_OFF] : [];
  };
  const messages = history.flatMap((message): LlmMessage[] => {
    const { role, content } = message;
    if (role === 'tool') return [];
    return [
      { role, content },
      { role: 'user', content: noteAfter(message).join('\n') },
    ];
  });
  return (
    messages
      // Some services refuse the whole request because of an empty message.
      .filter(({ content }) => content.trim())
      // Older versions stored a question once more for each empty answer that it had got.
      .filter(({ role, content }, index, all) => {
        const next = all[index + 1];
        return role !== 'user' || next?.role !== 'user' || next.content !== content;
      })
  );
}

/** Whether a reply has failed, or was stopped before its end. */
export const isBrokenOff = ({ metadataJson }: ChatMessage) =>
  Boolean(metadataJson?.isUnfinished || metadataJson?.isStopped);

/** The completed calls of some replies that have changed the story. The model can repeat all others. */
export const listEditingCalls = ({ toolInvocationsModel, toolRegistry }: CallSources, messageId: string[]) =>
  toolInvocationsModel
    .list({ messageId })
    .data.filter(({ status, toolName }) => status === 'completed' && !toolRegistry.get(toolName)?.isReading);

/** The undo step of all changes that the replies to a question make. */
export const undoGroupOf = (question: ChatMessage | undefined) => `chat_message:${question?.id}`;

/** Tells which calls the writer has not undone. */
function isStanding(db: Database, groupId: string) {
  const { createdAt, undoneAt } = undoHistoryTable;
  const changes = db
    .select({ createdAt, undoneAt })
    .from(undoHistoryTable)
    .where(eq(undoHistoryTable.groupId, groupId))
    .all();
  // After an undo, the next reply may have made other changes for the same question.
  return ({ updatedAt: end }: ChatToolInvocation) =>
    changes.some((change) => !change.undoneAt && change.createdAt <= end) ||
    !changes.some((change) => change.undoneAt && change.undoneAt >= end);
}

/** All replies to a question, whichever branch they are in. */
function findReplies(tree: BranchTree, question: ChatMessage): ChatMessage[] {
  const replies = tree.branches.flatMap(({ id }) => {
    const history = tree.visibleHistory(id);
    if (!history.includes(question)) return [];
    const later = history.slice(history.indexOf(question) + 1);
    const next = later.findIndex(({ role }) => role === 'user');
    return next < 0 ? later : later.slice(0, next);
  });
  return [...new Set(replies)];
}

const BROKEN_OFF = 'Your reply broke off here. Unless I now ask for something else, go on from there.';
const ANOTHER_ANSWER = 'You have answered this before, and I would like another answer.';
const ALREADY_CALLED =
  'You had already made these calls, whose texts are left out here. Do not repeat them, unless I have removed what they changed:';
