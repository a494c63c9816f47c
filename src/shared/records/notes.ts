import { z } from 'zod';
import { DateTime } from './common';

const noteFields = {
  name: z.string().nullish(),
  favourite: z.boolean().nullish(),
  /** An `EditorDocument`. */
  content: z.unknown().optional(),
  novelId: z.string().nullish(),
};

/** A page may choose the id: what is new stands there before the program has answered. */
export const NoteInput = z.object({ ...noteFields, id: z.string().optional() });
export type NoteInput = z.infer<typeof NoteInput>;

export const NotePatch = z.object({
  ...noteFields,
  __undoGroupId: z.string().nullish(),
  /** The text from which the writer has gone on, where nobody can ask any more what stands there by now. */
  __known: z.unknown().optional(),
  /** The writer has come to the text through the history of their editor. */
  __stepped: z.enum(['undo', 'redo']).nullish(),
});
export type NotePatch = z.infer<typeof NotePatch>;

export const Note = z.object({
  ...NoteInput.shape,
  id: z.string(),
  state: z.string(),
  createdAt: DateTime,
  updatedAt: DateTime,
});
export type Note = z.infer<typeof Note>;
