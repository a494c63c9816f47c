import { z } from 'zod';
import { chosenId } from './common';

const fields = { name: z.string().min(1, 'Language name is required'), position: z.int() };

export const LanguageInput = z.object({ ...fields, ...chosenId, position: fields.position.default(0) });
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
