import type { LlmMessage } from '#shared/records/generation';

export interface Turn {
  role: 'user' | 'assistant';
  content: string;
}

/**
 * For services that keep instructions apart and let the writer speak first. Where nobody asks anything, the
 * instructions are the question. Empty turns are left out: these services refuse them.
 */
export function splitConversation(messages: LlmMessage[]): { system?: string; turns: Turn[] } {
  const said = messages.filter(({ content }) => content.trim());
  const instructions = said.filter(({ role }) => role === 'system').map(({ content }) => content);
  const turns = said.filter((message): message is Turn => message.role !== 'system');
  const system = instructions.join('\n').trim();
  if (turns[0]?.role === 'user') return { turns, ...(system && { system }) };
  return { turns: [{ role: 'user', content: system || '…' }, ...turns] };
}
