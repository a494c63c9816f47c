import { z } from 'zod';

const fields = { name: z.string().min(1, 'Language name is required'), position: z.int() };

/**
 * The input for a new language. The page may choose the id, so that it can show the language before the program has
 * answered.
 */
export const LanguageInput = z.object({
  ...fields,
  id: z.string().optional(),
  position: fields.position.default(0),
});
export type LanguageInput = z.input<typeof LanguageInput>;

export const LanguagePatch = z.object(fields).partial();
export type LanguagePatch = z.infer<typeof LanguagePatch>;

export const Language = z.object({
  ...LanguageInput.shape,
  /** The id, which is the locale code for a default language. */
  id: z.string(),
  /** The number of novels in this language. Only lists have it. */
  novelCount: z.int().min(0).optional(),
});
export type Language = z.infer<typeof Language>;
