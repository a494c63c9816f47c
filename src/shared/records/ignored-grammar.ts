import { z } from 'zod';

const id = z.string().min(1);

/** A finding that the writer ignores, identified by its rule, its text and the text around it. */
export const IgnoredGrammarOccurrenceInput = z.object({
  novelId: id,
  sceneId: id,
  surface: z.enum(['default', 'summary']),
  ruleId: id,
  matchedText: z.string(),
  prefix: z.string(),
  suffix: z.string(),
});
export type IgnoredGrammarOccurrenceInput = z.infer<typeof IgnoredGrammarOccurrenceInput>;

export const IgnoredGrammarOccurrence = z.object({
  ...IgnoredGrammarOccurrenceInput.shape,
  id: z.string(),
  createdAt: z.string().optional(),
  updatedAt: z.string().optional(),
});
export type IgnoredGrammarOccurrence = z.infer<typeof IgnoredGrammarOccurrence>;
