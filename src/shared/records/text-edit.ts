import { z } from 'zod';
import type { ChangedBlocks } from '../documents/changed-blocks';
import { undoGroup } from './common';
import { AppliedChange } from './revisions';

/**
 * How the writer has reached a text. Its editor sends this with each save. The program merges what others have changed
 * since, and records the undo step.
 */
export const TextEdit = z.object({
  /** The text from which the writer has continued. */
  known: z.unknown().optional(),
  /** The known text while it is sent, as a change of the new text. */
  knownBlocks: z.custom<ChangedBlocks>().optional(),
  /** The `updatedAt` of the known text. Only scenes have it. */
  knownDate: z.string().nullish(),
  /** Set while the save of the known text has no answer yet. If it has failed, this text is refused and sent again. */
  isAhead: z.boolean().optional(),
  /** Set when the writer reached this text by undo or redo in its editor. */
  step: z.enum(['undo', 'redo']).nullish(),
  applied: AppliedChange.nullish(),
  /** Set for a text of a model that arrives while the writer does something else. They can still redo what they undid. */
  isLate: z.boolean().optional(),
});
export type TextEdit = z.infer<typeof TextEdit>;

/** The fields of a patch that say how its values were edited. */
export const textSave = { ...undoGroup, edit: TextEdit.optional() };
const TextSave = z.object(textSave);
export type TextSave = z.infer<typeof TextSave>;
