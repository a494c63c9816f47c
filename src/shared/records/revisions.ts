import { z } from 'zod';
import { stored } from './common';
import { StructureMode } from './novels';

export const SceneRevisionSource = z.enum(['manual', 'auto', 'ai', 'import']);
export type SceneRevisionSource = z.infer<typeof SceneRevisionSource>;

export const SceneRevisionCreateInput = z.object({
  sceneId: z.string(),
  content: z.unknown().optional(),
  source: SceneRevisionSource.optional(),
  __undoGroupId: z.string().nullish(),
});
export type SceneRevisionCreateInput = z.infer<typeof SceneRevisionCreateInput>;

/**
 * A large change that a page has applied to a scene, such as a model's text. It gets a revision and an undo step of its
 * own.
 */
export const AppliedChange = z.object({
  source: SceneRevisionSource,
  undoGroupId: z.string(),
  /** The text to which undo returns. */
  textBefore: z.unknown(),
  /**
   * The undo group of the earlier change that this one continues. Both become one undo step and one revision. If it is the
   * same group, that step stays in its place, and what was undone after it can still be redone.
   */
  continues: z.string().nullish(),
});
export type AppliedChange = z.infer<typeof AppliedChange>;

export const SceneRevision = z.object({
  ...stored,
  sceneId: z.string(),
  novelId: z.string().nullish(),
  source: SceneRevisionSource,
  contentJson: z.unknown().optional(),
  /** The plain text without beats. */
  contentText: z.string(),
  /** SHA-256 of the document's JSON text, in hexadecimal. */
  contentHash: z.string(),
});
export type SceneRevision = z.infer<typeof SceneRevision>;

const heading = {
  id: z.string(),
  title: z.string().nullish(),
  numerate: z.boolean().nullish(),
  position: z.number().optional(),
};

/** The structure of a novel at one time, without texts, summaries and links. */
export const NovelStructureSnapshot = z.object({
  structureMode: StructureMode,
  acts: z.array(
    z.object({
      ...heading,
      chapters: z.array(
        z.object({
          ...heading,
          scenes: z.array(
            z.object({ id: z.string(), subtitle: z.string().nullish(), position: z.number().optional() }),
          ),
        }),
      ),
    }),
  ),
});
export type NovelStructureSnapshot = z.infer<typeof NovelStructureSnapshot>;

export const NovelRevisionSource = z.enum(['manual', 'auto', 'import']);
export type NovelRevisionSource = z.infer<typeof NovelRevisionSource>;

export const NovelRevisionCreateInput = z.object({
  novelId: z.string(),
  source: NovelRevisionSource.optional(),
  label: z.string().nullish(),
});
export type NovelRevisionCreateInput = z.infer<typeof NovelRevisionCreateInput>;

export const NovelRevision = z.object({
  ...stored,
  novelId: z.string(),
  source: NovelRevisionSource,
  label: z.string().nullable(),
  structure: NovelStructureSnapshot,
  /** The revision of each scene at that time. */
  sceneRevisionMap: z.record(z.string(), z.string()),
});
export type NovelRevision = z.infer<typeof NovelRevision>;

/** A revision in the novel's history. The oldest one has the number 1. */
export const RevisionEntry = z.object({
  ...NovelRevision.pick({ id: true, source: true, label: true, createdAt: true }).shape,
  number: z.int(),
});
export type RevisionEntry = z.infer<typeof RevisionEntry>;

/** The number of revisions that are listed at once. Named ones are always listed. */
export const REVISIONS_PER_PAGE = 200;

/** Selects revisions other than the newest. */
export interface RevisionFilter {
  /** Only revisions with a lower number. */
  before?: number;
  /** Only revisions with these ids. */
  ids?: string[];
}
