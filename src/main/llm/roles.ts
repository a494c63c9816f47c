import type { LlmMessage } from '#shared/records/generation';
import type { ModelTraits } from '#shared/records/models';
import { collectErrorTexts } from './errors/texts';

/** The writer's turn where a chat template demands one and the prompt has none. */
const GO_ON = 'Continue.';

/** The trait of models whose chat template refuses a system message. */
export const NO_SYSTEM_ROLE: ModelTraits = { extra: { refusesSystemRole: true } };

/**
 * Brings messages into the order that every chat template accepts: one system message, then the writer and the model in
 * turn, and the writer last. A prompt may have any other order, and a question may have got no answer. The instructions
 * of the system message begin the writer's first turn where that is missing, or where the model knows no system role.
 */
export function alternateRoles(messages: LlmMessage[], { extra }: ModelTraits): LlmMessage[] {
  const system: string[] = [];
  const turns: LlmMessage[] = [];
  for (const { role, content } of messages) {
    const last = turns.at(-1);
    if (!content.trim()) continue;
    if (role === 'system') system.push(content);
    else if (last?.role === role) last.content += `\n\n${content}`;
    else turns.push({ role, content });
  }
  const instructions = system.join('\n').trim();
  const [first] = turns;
  if (first?.role !== 'user') turns.unshift({ role: 'user', content: instructions || GO_ON });
  else if (instructions && extra?.refusesSystemRole) first.content = `${instructions}\n\n${first.content}`;
  else if (instructions) turns.unshift({ role: 'system', content: instructions });
  if (turns.at(-1)!.role === 'assistant') turns.push({ role: 'user', content: GO_ON });
  return turns;
}

/**
 * Whether a model may have refused a request for its system message. Some templates only say that the roles must
 * alternate.
 */
export const isAboutRoles = (error: unknown): boolean =>
  collectErrorTexts(error).some((text) =>
    /\broles?\b|(?:system|developer) (?:message|instruction|prompt)/i.test(text),
  );

/** Separates the system message from the others, for services that take it apart. */
export function splitSystem(messages: LlmMessage[]) {
  type Turn = LlmMessage & { role: 'user' | 'assistant' };
  return {
    system: messages.find(({ role }) => role === 'system')?.content,
    turns: messages.filter((message): message is Turn => message.role !== 'system'),
  };
}
