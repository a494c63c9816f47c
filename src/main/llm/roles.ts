import type { LlmMessage } from '#shared/records/generation';

/**
 * The order of messages that every chat template accepts: one system message, then the writer and the model in turn. A
 * prompt may have any other order, and a question may have got no answer. Without a question, the system message becomes
 * it.
 */
export function alternateRoles(messages: LlmMessage[]): LlmMessage[] {
  const system: string[] = [];
  const turns: LlmMessage[] = [];
  for (const { role, content } of messages) {
    const last = turns.at(-1);
    if (!content.trim()) continue;
    if (role === 'system') system.push(content);
    else if (last?.role === role) last.content += `\n${content}`;
    else turns.push({ role, content });
  }
  const instructions = system.join('\n').trim();
  if (turns[0]?.role !== 'user') return [{ role: 'user', content: instructions || '…' }, ...turns];
  return instructions ? [{ role: 'system', content: instructions }, ...turns] : turns;
}

/** Separates the system message from the others, for services that take it apart. */
export function splitSystem(messages: LlmMessage[]) {
  type Turn = LlmMessage & { role: 'user' | 'assistant' };
  return {
    system: messages.find(({ role }) => role === 'system')?.content,
    turns: messages.filter((message): message is Turn => message.role !== 'system'),
  };
}
