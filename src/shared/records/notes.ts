import { z } from 'zod';
import { chosenId, stored } from './common';
import { textSave } from './text-edit';

const noteFields = {
  name: z.string().nullish(),
  favourite: z.boolean().nullish(),
  /** An `EditorDocument`. */
  content: z.unknown().optional(),
  novelId: z.string().nullish(),
};

export const NoteInput = z.object({ ...noteFields, ...chosenId });
export type NoteInput = z.infer<typeof NoteInput>;

export const NotePatch = z.object({ ...noteFields, ...textSave });
export type NotePatch = z.infer<typeof NotePatch>;

export const Note = z.object({
  ...NoteInput.shape,
  ...stored,
  state: z.string(),
  /** In the answer to a save: another author has changed the same words. Theirs are in the undo history. */
  hasDisplacedText: z.boolean().optional(),
});
export type Note = z.infer<typeof Note>;
