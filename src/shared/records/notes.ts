import { z } from 'zod';
import { DateTime } from './common';

export const NoteInput = z.object({
  name: z.string().nullish(),
  favourite: z.boolean().nullish(),
  /** An `EditorDocument`. */
  content: z.unknown().optional(),
  novelId: z.string().nullish(),
});
export type NoteInput = z.infer<typeof NoteInput>;

export const NotePatch = NoteInput;
export type NotePatch = NoteInput;

export const Note = z.object({
  ...NoteInput.shape,
  id: z.string(),
  state: z.string(),
  createdAt: DateTime,
  updatedAt: DateTime,
});
export type Note = z.infer<typeof Note>;
