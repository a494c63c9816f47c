import { z } from 'zod';
import { chosenId, patchOf, stored } from './common';
import { Label } from './labels';
import { LoreEntry } from './lore';
import { textSave } from './text-edit';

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

export const SceneInput = z.object({ ...sceneFields, ...chosenId });
export type SceneInput = z.infer<typeof SceneInput>;

export const ScenePatch = z.object({
  ...z.object(sceneFields).partial().shape,
  ...textSave,
});
export type ScenePatch = z.infer<typeof ScenePatch>;

export const Scene = z.object({
  ...sceneFields,
  ...stored,
  state: z.string(),
  /** The approximate length of the text. Only outlines, which have no texts, include it. */
  textLength: z.int().nullish(),
  /** True after a save that replaced a text which the writer had not seen. That text is kept as a revision. */
  hasDisplacedText: z.boolean().optional(),
  /** True after a save whose text was merged with other changes, so that the stored text differs. */
  hasJoinedText: z.boolean().optional(),
  scenesLabels: z.array(SceneLabelLink).optional(),
  scenesToLoreEntries: z.array(SceneLoreLink).optional(),
});
export type Scene = z.infer<typeof Scene>;

// Chapters and acts

const headingFields = {
  title: z.string().optional(),
  /** Whether the heading is numbered. */
  numerate: z.boolean(),
  position: z.int(),
};
const headingInput = {
  ...headingFields,
  numerate: headingFields.numerate.default(true),
  position: headingFields.position.default(0),
};

/** Headings without a stored value are numbered. */
const numerated = {
  numerate: z
    .boolean()
    .nullish()
    .transform((numerate) => numerate ?? true),
};

export const ChapterInput = z.object({ ...headingInput, ...chosenId, actId: z.string() });
export type ChapterInput = z.input<typeof ChapterInput>;

export const ChapterPatch = patchOf({ ...headingFields, actId: z.string() });
export type ChapterPatch = z.infer<typeof ChapterPatch>;

export const Chapter = z.object({
  ...ChapterInput.shape,
  ...numerated,
  ...stored,
  state: z.string(),
  title: z.string(),
  scenes: z.array(Scene).optional(),
});
export type Chapter = z.infer<typeof Chapter>;

export const ActInput = z.object({ ...headingInput, ...chosenId, novelId: z.string() });
export type ActInput = z.input<typeof ActInput>;

export const ActPatch = patchOf({ title: headingFields.title, numerate: headingFields.numerate });
export type ActPatch = z.infer<typeof ActPatch>;

export const Act = z.object({
  ...ActInput.shape,
  ...numerated,
  ...stored,
  state: z.string(),
  chapters: z.array(Chapter).optional(),
});
export type Act = z.infer<typeof Act>;
