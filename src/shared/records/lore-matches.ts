import { z } from 'zod';
import { LoreMatchSourceType } from './lore';

const mention = {
  loreEntryId: z.string(),
  /** UTF-16 offsets in the scanned text, the end exclusive. */
  startIndex: z.number(),
  endIndex: z.number(),
  /** The text between the offsets. */
  matchedText: z.string(),
};

/** A stored mention of a lore entry in a text. */
export const LoreMatch = z.object({
  id: z.string().optional(),
  /** The scene, if the text is its prose or its summary. */
  sceneId: z.string().nullish(),
  sourceType: LoreMatchSourceType,
  /** The scene, entry or note whose text holds the mention. */
  sourceId: z.string(),
  ...mention,
  /** True when the writer has marked the mention. */
  isManual: z.boolean().nullish(),
});
export type LoreMatch = z.infer<typeof LoreMatch>;

/** A mention with the text around it, which is missing when the source was deleted. */
export interface LorePassage
  extends Pick<LoreMatch, 'id' | 'sceneId' | 'sourceType' | 'sourceId' | 'matchedText'> {
  /** The name of the entry or note. */
  sourceName?: string | null;
  before?: string;
  after?: string;
}

/** Replaces all matches of one source, given by `sourceId` or else by `sceneId`. */
export const LoreMatchSyncRequest = z.object({
  sourceId: z.string().optional(),
  sceneId: z.string().nullish(),
  sourceType: LoreMatchSourceType.default('manuscript'),
  matches: z.array(z.object({ ...mention, isManual: z.boolean().default(false) })),
});
export type LoreMatchSyncRequest = z.input<typeof LoreMatchSyncRequest>;
