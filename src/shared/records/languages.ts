import { z } from 'zod';

const fields = { name: z.string().min(1, 'Language name is required'), position: z.int() };

/** A page may choose the id: what is new stands there before the program has answered. */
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
  /** A default language has its locale code as id. */
  id: z.string(),
  /** How many novels use it; filled by the list. */
  novelCount: z.int().min(0).optional(),
});
export type Language = z.infer<typeof Language>;
