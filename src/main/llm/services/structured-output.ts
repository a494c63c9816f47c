import type { CompletionOpts } from '../generation';

/** The shape that an answer is asked for. A schema is left out when any JSON will do. */
export type AnswerShape = { type: 'json'; schema?: object } | { type: 'gbnf'; grammar: string };

/** Nothing for a validator of the program's own: it checks the answer when it is there. */
export function answerShapeOf({
  structuredOutput,
}: Pick<CompletionOpts, 'structuredOutput'>): AnswerShape | null {
  const structure = structuredOutput?.structure;
  if (typeof structure !== 'object' || structure === null || 'parse' in structure) return null;
  const { type, jsonSchema, gbnfGrammar } = structure as Record<string, unknown>;
  if (type === 'none') return null;
  if (type === 'gbnf') return { type, grammar: String(gbnfGrammar) };
  if (type !== 'json') return { type: 'json', schema: structure };
  return { type, ...(typeof jsonSchema === 'object' && jsonSchema && { schema: jsonSchema }) };
}
