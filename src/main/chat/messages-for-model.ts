import { eq } from 'drizzle-orm';
import { parseEditorDocument } from '#shared/documents/index';
import { proseForAi } from '#shared/kept-from-ai';
import type { ChatMessage, ChatToolInvocation } from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import type { Database } from '../storage/database';
import { undoHistoryTable } from '../storage/schema';
import { type ChatStores, readBranchTree } from './stores';
import type { ChatToolRegistry } from './tools';

interface CallSources extends ChatStores {
  toolRegistry: ChatToolRegistry;
}

interface Sources extends CallSources {
  db: Database;
}

/**
 * The messages of a branch as a model reads them. After a reply that broke off, the model is told what it had already
 * changed. It would do it again otherwise.
 */
export function readMessagesForModel(
  sources: Sources,
  { conversationId, branchId }: { conversationId: string; branchId: string },
): LlmMessage[] {
  const tree = readBranchTree(sources, conversationId);
  const messages = tree.history(branchId).flatMap((message, index, history): LlmMessage[] => {
    const { id, role, content } = message;
    if (role === 'tool') return [];
    if (!isBrokenOff(message)) return [{ role, content }];
    const own = tree.ownMessages(message.branchId);
    const question = own.slice(0, own.indexOf(message)).findLast((earlier) => earlier.role === 'user');
    const calls = listEditingCalls(sources, [id]);
    const standing = calls.filter(isStanding(sources.db, undoGroupOf(question)));
    const isLast = index === history.length - 1;
    return calls.length > 0 || isLast
      ? [
          { role, content },
          { role: 'user', content: describeBreak(calls, standing) },
        ]
      : [{ role, content }];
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

function describeBreak(calls: ChatToolInvocation[], standing: ChatToolInvocation[]): string {
  const lines = ['Your reply broke off here. Unless I now ask for something else, go on from there.'];
  if (standing.length > 0)
    lines.push(
      'You had already made these calls. Do not repeat them, because their changes have stayed:',
      ...standing.map(describeCall),
    );
  else if (calls.length > 0) lines.push('I have undone what it had changed.');
  return lines.join('\n');
}

/** The length up to which texts are repeated. A reply may have made a hundred calls, and models can read the texts again. */
const MAX_LENGTH = 50;

/** The fields of a result from which the model learns what it has made. `0` and so on are those of a list. */
const NAMING = /^(?:id|name|title|subtitle|label|\d+)$/;

function describeCall({ toolName, argsJson, resultJson }: ChatToolInvocation): string {
  const parameters = JSON.stringify(argsJson ?? {}, (_, value) => shorten(value));
  const result = JSON.stringify(resultJson ?? {}, (name, value) => {
    const short = shorten(value);
    return typeof short === 'object' || NAMING.test(name) ? short : undefined;
  });
  return `${toolName} ${parameters} → ${result}`;
}

/** Returns the beginning of a text or document, and any other value as it is, unless it is empty. */
function shorten(value: unknown): unknown {
  const text = parseEditorDocument(value) ? proseForAi(value) : value;
  if (typeof text === 'string' && text.length > MAX_LENGTH) return `${text.slice(0, MAX_LENGTH)}…`;
  const isEmpty = text === null || text === '' || (Array.isArray(text) && text.length === 0);
  return isEmpty ? undefined : text;
}
