/*
 * Turns the loosely shaped JSON stored with messages and tool calls into plain strings and
 * outcomes for display.
 */
import type { ChatMessage, ChatToolInvocation } from '#shared/records/chat';

/** The reasoning of a model before its answer. */
export function reasoningOf({ metadataJson }: ChatMessage): string {
  const { reasoningText, reasoning } = metadataJson ?? {};
  // `??` skips only null and undefined, so an empty `reasoningText` still wins over `reasoning`.
  return reasoningText ?? (typeof reasoning === 'string' ? reasoning : reasoning?.text) ?? '';
}

type ToolOutcome = 'success' | 'empty' | 'running' | 'error';

/**
 * A canceled call counts as an error. Any status not named here is judged by its result.
 */
export function outcomeOf({ status, resultJson }: ChatToolInvocation): ToolOutcome {
  if (status === 'error' || status === 'canceled') return 'error';
  if (status === 'running' || status === 'preparing') return 'running';
  return isEmptyResult(resultJson) ? 'empty' : 'success';
}

/**
 * Values such as `0`, `false` and `''` are not empty. `{ matches: [] }` is, even with other keys
 * beside it, because `matches` is checked before the key count.
 */
function isEmptyResult(result: unknown): boolean {
  if (result === null || result === undefined) return true;
  if (typeof result !== 'object') return false;
  if (Array.isArray(result)) return result.length === 0;
  if ('matches' in result && Array.isArray(result.matches)) return result.matches.length === 0;
  if ('loreEntry' in result) return !result.loreEntry;
  return Object.keys(result).length === 0;
}

/** Formats arguments as in `title: "The ferry", position: 3`. */
export function describeArguments(args: unknown): string {
  if (args === null || args === undefined) return '';
  if (typeof args !== 'object' || Array.isArray(args)) return JSON.stringify(args);
  return Object.entries(args)
    .map(([name, value]) => `${name}: ${JSON.stringify(value ?? null)}`)
    .join(', ');
}
