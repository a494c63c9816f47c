/*
 * Turns finished, failed and aborted tool chunks of a stream into the shape of stored calls, with
 * ids that start with `stream-`. Both times are the moment of conversion.
 */
import type { ChatToolInvocation } from '#shared/records/chat';
import type { ToolChunk } from '#shared/records/generation';

const ABORTED = 'Tool execution aborted.';
const FAILED = 'Tool execution failed.';

/** Converts a streamed tool call to a stored one. It is shown until the stored calls are loaded. */
export function toInvocation(
  tool: ToolChunk,
  place: Pick<ChatToolInvocation, 'messageId' | 'branchId'>,
): ChatToolInvocation {
  const now = new Date().toISOString();
  const call = { ...place, toolName: tool.name, createdAt: now, updatedAt: now };
  if (tool.type === 'tool_abort') {
    const { params, reason } = tool;
    // The id is composed from message, tool and time, as this branch takes none from the chunk.
    const id = `stream-${place.messageId}-${tool.name}-${now}`;
    return {
      ...call,
      id,
      argsJson: params,
      resultJson: reason,
      status: 'canceled',
      error: describeReason(reason),
    };
  }
  const { id, state, status, call: made } = tool;
  const hasFailed = state === 'error' || state === 'canceled';
  return {
    ...call,
    id: `stream-${id}`,
    argsJson: made?.params,
    resultJson: made?.result,
    status: state,
    error: hasFailed ? (status ?? FAILED) : null,
  };
}

function describeReason(reason: Extract<ToolChunk, { type: 'tool_abort' }>['reason']): string {
  // The inner reason wins: `{ extra: { reason: 'timeout' } }` gives `timeout`. Without one, an
  // object is shown as JSON, and an empty or absent reason gives the general text.
  const cause = reason?.extra?.reason ?? reason;
  if (!cause) return ABORTED;
  return typeof cause === 'string' ? cause : JSON.stringify(cause);
}
