import { z } from 'zod';
import { LoreMatchSourceType } from './lore';

const found = {
  loreEntryId: z.string(),
  /** UTF-16 offsets in the scanned text, the end exclusive. */
  startIndex: z.number(),
  endIndex: z.number(),
  /** The text as it stands there. */
  matchedText: z.string(),
  /** Placed by the writer rather than found. */
  isManual: z.boolean().default(false),
};

/** A stored mention of a lore entry in a text. */
export const LoreMatch = z.object({
  id: z.string().optional(),
  sceneId: z.string().nullish(),
  sourceType: LoreMatchSourceType,
  /** The scene, entry or note whose text holds the mention. */
  sourceId: z.string(),
  ...found,
  isManual: z.boolean().nullish(),
});
export type LoreMatch = z.infer<typeof LoreMatch>;

/** A mention with the words around it; without them when its source is gone. */
export interface LorePassage
  extends Pick<LoreMatch, 'id' | 'sceneId' | 'sourceType' | 'sourceId' | 'matchedText'> {
  /** Of an entry or a note. */
  sourceName?: string | null;
  before?: string;
  after?: string;
}

/** Replaces all matches of one source: `sourceId`, or `sceneId` without it. */
export const LoreMatchSyncRequest = z.object({
  sourceId: z.string().optional(),
  sceneId: z.string().nullish(),
  sourceType: LoreMatchSourceType.default('manuscript'),
  matches: z.array(z.object(found)),
});
export type LoreMatchSyncRequest = z.input<typeof LoreMatchSyncRequest>;
