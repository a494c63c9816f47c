import type { LlmMessage } from '#shared/records/generation';

export interface Turn {
  role: 'user' | 'assistant';
  content: string;
}

/**
 * Separates the system messages, for services that take them apart and require a user message first. Without one, the
 * system messages become the question. Empty messages are left out, since these services refuse them.
 */
export function splitConversation(messages: LlmMessage[]): { system?: string; turns: Turn[] } {
  const filled = messages.filter(({ content }) => content.trim());
  const instructions = filled.filter(({ role }) => role === 'system').map(({ content }) => content);
  const turns = filled.filter((message): message is Turn => message.role !== 'system');
  const system = instructions.join('\n').trim();
  if (turns[0]?.role === 'user') return { turns, ...(system && { system }) };
  return { turns: [{ role: 'user', content: system || '…' }, ...turns] };
}
