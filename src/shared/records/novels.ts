import { z } from 'zod';
import { stored } from './common';
import { Series } from './series';

export const PovType = z.enum([
  'first_person',
  'second_person',
  'third_person',
  'third_person_limited',
  'third_person_omniscient',
]);
export type PovType = z.infer<typeof PovType>;

export const PointOfView = z.object({
  type: PovType,
  /** The lore entry of the point-of-view character. */
  characterId: z.string().nullish(),
});
export type PointOfView = z.infer<typeof PointOfView>;

export const StructureMode = z.enum(['acts_chapters_scenes', 'chapters_scenes', 'scenes_only']);
export type StructureMode = z.infer<typeof StructureMode>;

/** The part of the manuscript at the top of the screen. A 'node' is a block in the text of a scene. */
export const ViewPositionEntryType = z.enum(['act', 'chapter', 'node']);
export type ViewPositionEntryType = z.infer<typeof ViewPositionEntryType>;

export const NovelViewPositionInput = z.object({
  novelId: z.string(),
  entryType: ViewPositionEntryType,
  entryId: z.string(),
  sceneId: z.string().nullish(),
});
export type NovelViewPositionInput = z.infer<typeof NovelViewPositionInput>;

export const NovelViewPosition = z.object({ ...NovelViewPositionInput.shape, id: z.string() });
export type NovelViewPosition = z.infer<typeof NovelViewPosition>;

/** Fields without defaults, so that a patch changes only the given ones. */
const fields = {
  title: z.string().min(1, 'Title is required'),
  author: z.string().nullish(),
  tense: z.string(),
  language: z.string(),
  structureMode: StructureMode,
  pov: PointOfView.nullish(),
  seriesId: z.string().nullish(),
  seriesIndex: z.string().nullish(),
  publishedDate: z.string().nullish(),
  /** The cover, which is accepted but not stored. */
  cover: z.string().optional(),
};

export const NovelInput = z.object({
  ...fields,
  tense: fields.tense.default('past'),
  language: fields.language.default('en'),
  structureMode: fields.structureMode.default('acts_chapters_scenes'),
});
export type NovelInput = z.input<typeof NovelInput>;

export const NovelPatch = z.object(fields).partial();
export type NovelPatch = z.infer<typeof NovelPatch>;

const { cover: _, ...storedFields } = NovelInput.shape;

export const Novel = z.object({
  ...storedFields,
  ...stored,
  state: z.string(),
  pov: PointOfView.nullable(),
  series: Series.nullish(),
  viewPosition: NovelViewPosition.nullish(),
});
export type Novel = z.infer<typeof Novel>;
