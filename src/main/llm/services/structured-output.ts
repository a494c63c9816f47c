import type { CompletionOpts } from '../generation';

/** The requested format of an answer. Without a schema any JSON will do. */
type OutputFormat = { type: 'json'; schema?: object } | { type: 'gbnf'; grammar: string };

/** The format for the service; null for a validator such as zod, which checks the finished answer instead. */
export function outputFormatOf({
  structuredOutput,
}: Pick<CompletionOpts, 'structuredOutput'>): OutputFormat | null {
  const structure = structuredOutput?.structure;
  if (typeof structure !== 'object' || structure === null || 'parse' in structure) return null;
  const { type, jsonSchema, gbnfGrammar } = structure as Record<string, unknown>;
  if (type === 'none') return null;
  if (type === 'gbnf') return { type, grammar: String(gbnfGrammar) };
  if (type !== 'json') return { type: 'json', schema: structure };
  return { type, ...(typeof jsonSchema === 'object' && jsonSchema && { schema: jsonSchema }) };
}
