import { z } from 'zod';
import { DateTime, textSave } from './common';

const noteFields = {
  name: z.string().nullish(),
  favourite: z.boolean().nullish(),
  /** An `EditorDocument`. */
  content: z.unknown().optional(),
  novelId: z.string().nullish(),
};

/**
 * The input for a new note. The page may choose the id, so that it can show the note before the program has answered.
 */
export const NoteInput = z.object({ ...noteFields, id: z.string().optional() });
export type NoteInput = z.infer<typeof NoteInput>;

export const NotePatch = z.object({
  ...noteFields,
  ...textSave,
});
export type NotePatch = z.infer<typeof NotePatch>;

export const Note = z.object({
  ...NoteInput.shape,
  id: z.string(),
  state: z.string(),
  createdAt: DateTime,
  updatedAt: DateTime,
  /** In the answer to a save: another author has changed the same words. Theirs are in the undo history. */
  hasDisplacedText: z.boolean().optional(),
});
export type Note = z.infer<typeof Note>;
