import { z } from 'zod';
import { DateTime } from './common';
import { Label } from './labels';
import { LoreEntry } from './lore';
import { AppliedChange } from './revisions';

const stored = { id: z.string(), state: z.string(), createdAt: DateTime, updatedAt: DateTime };
const undoGroup = { __undoGroupId: z.string().nullish() };

// Links of a scene

export const SceneLabelLink = z.object({
  sceneId: z.string(),
  labelId: z.string(),
  state: z.string().optional(),
  label: Label.optional(),
});
export type SceneLabelLink = z.infer<typeof SceneLabelLink>;

export const SceneLoreLink = z.object({
  sceneId: z.string(),
  loreEntryId: z.string(),
  state: z.string().optional(),
  loreEntry: LoreEntry.optional(),
});
export type SceneLoreLink = z.infer<typeof SceneLoreLink>;

// Scenes

const sceneFields = {
  subtitle: z.string().nullish(),
  /** Plain text. */
  summary: z.string().nullish(),
  /** An `EditorDocument`. */
  content: z.unknown().optional(),
  includeInContext: z.boolean().nullish(),
  pov: z.object({ type: z.string(), characterId: z.string().nullish() }).nullish(),
  position: z.int().optional(),
  chapterId: z.string(),
};

/** A page may choose the id: what is new stands there before the program has answered. */
const chosenId = { id: z.string().optional() };

export const SceneInput = z.object({ ...sceneFields, ...chosenId });
export type SceneInput = z.infer<typeof SceneInput>;

export const ScenePatch = z.object({
  ...z.object(sceneFields).partial().shape,
  ...undoGroup,
  /** Sent by who types: the `updatedAt` of the text that they have gone on from. */
  __basedOn: z.string().nullish(),
  /** That text itself: what others have changed in it since is put beside the writer's words. */
  __known: z.unknown().optional(),
  /** The writer has come to this text or summary through the history of its own editor. */
  __stepped: z.enum(['undo', 'redo']).nullish(),
  __applied: AppliedChange.nullish(),
});
export type ScenePatch = z.infer<typeof ScenePatch>;

export const Scene = z.object({
  ...sceneFields,
  ...stored,
  /** In an outline, which leaves the text out: about how much there is of it. */
  textLength: z.int().nullish(),
  /** In the answer to a save: it has taken the place of a text that its writer never saw, now a version. */
  hasDisplacedText: z.boolean().optional(),
  /** After a change of the text: something else stands there than was sent. */
  hasJoinedText: z.boolean().optional(),
  scenesLabels: z.array(SceneLabelLink).optional(),
  scenesToLoreEntries: z.array(SceneLoreLink).optional(),
});
export type Scene = z.infer<typeof Scene>;

// Chapters and acts

const headingFields = {
  title: z.string().optional(),
  /** Whether the heading counts in the numbering. */
  numerate: z.boolean(),
  position: z.int(),
};
const headingInput = {
  ...headingFields,
  numerate: headingFields.numerate.default(true),
  position: headingFields.position.default(0),
};

/** A heading that never said so counts in the numbering. */
const numerated = {
  numerate: z
    .boolean()
    .nullish()
    .transform((numerate) => numerate ?? true),
};

export const ChapterInput = z.object({ ...headingInput, ...chosenId, actId: z.string() });
export type ChapterInput = z.input<typeof ChapterInput>;

export const ChapterPatch = z.object({
  ...z.object({ ...headingFields, actId: z.string() }).partial().shape,
  ...undoGroup,
});
export type ChapterPatch = z.infer<typeof ChapterPatch>;

export const Chapter = z.object({
  ...ChapterInput.shape,
  ...numerated,
  ...stored,
  title: z.string(),
  scenes: z.array(Scene).optional(),
});
export type Chapter = z.infer<typeof Chapter>;

export const ActInput = z.object({ ...headingInput, ...chosenId, novelId: z.string() });
export type ActInput = z.input<typeof ActInput>;

export const ActPatch = z.object({
  title: headingFields.title,
  numerate: headingFields.numerate.optional(),
  ...undoGroup,
});
export type ActPatch = z.infer<typeof ActPatch>;

export const Act = z.object({
  ...ActInput.shape,
  ...numerated,
  ...stored,
  chapters: z.array(Chapter).optional(),
});
export type Act = z.infer<typeof Act>;
