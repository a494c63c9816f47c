import type { EditorDocument } from '../documents/document';
import type { ListParams, ListResult } from '../records/common';
import type { NovelStructureChangedEvent } from '../records/events';
import type {
  HistoryReach,
  NovelRevision,
  NovelRevisionCreateInput,
  RevisionEntry,
  SceneRevision,
  SceneRevisionCreateInput,
} from '../records/revisions';
import type {
  Act,
  ActInput,
  ActPatch,
  Chapter,
  ChapterInput,
  ChapterPatch,
  Scene,
  SceneInput,
  SceneLabelLink,
  SceneLoreLink,
  ScenePatch,
} from '../records/structure';
import { area, ask, askFor, askWith, type Done, type One, push, records, write } from './define';

/** A move names both parents' whole order as it shall be. */
interface Move {
  fromOrder: string[];
  toOrder: string[];
}
export type ChapterMove = Move & { chapterId: string; fromActId: string; toActId: string };
export type SceneMove = Move & { sceneId: string; fromChapterId: string; toChapterId: string };

/** What a writer has written in a scene, as it was stored at `updatedAt`. */
export interface SceneText {
  id: string;
  content: EditorDocument | null;
  updatedAt: string;
}

/** `sceneId:otherId`, under which a link is answered and removed. */
export type SceneLinkId = string;

export const story = area('story', {
  /** As long as the answer stays the same, all that a page has read is the newest. */
  countWrites: ask<number>(),
});

export const acts = area('acts', {
  ...records<Act, ActInput, ActPatch>(),
  /** A whole novel as `getList` gives it, but without the scenes' texts: `scenes.getTexts` has those. */
  getOutline: askFor<string, One<Act[]>>(),
  reorder: write<{ novelId: string; actOrder: string[] }, Done>(),
});

export const chapters = area('chapters', {
  ...records<Chapter, ChapterInput, ChapterPatch>(),
  reorder: write<{ actId: string; chapterOrder: string[] }, Done>(),
  move: write<ChapterMove, Done>(),
});

export const scenes = area('scenes', {
  ...records<Scene, SceneInput, ScenePatch>(),
  getTexts: askFor<string[], One<SceneText[]>>(),
  reorder: write<{ chapterId: string; sceneOrder: string[] }, Done>(),
  move: write<SceneMove, Done>(),
});

export const sceneRevisions = area('scene-revisions', {
  getList: askFor<ListParams | undefined, ListResult<SceneRevision>>(),
  getOne: askFor<string, One<SceneRevision | null>>(),
  getMany: askFor<string[], One<SceneRevision[]>>(),
  create: write<SceneRevisionCreateInput, One<SceneRevision>>(),
  /** Makes versions of what was typed until now. The program does it by itself before anything else changes in the story. */
  keepTyped: { ...ask<Done>(), writes: true as const },
});

export const novelRevisions = area('novel-revisions', {
  getList: askFor<ListParams | undefined, ListResult<NovelRevision>>(),
  getHistory: askWith<
    [novelId: string, reach?: HistoryReach],
    HistoryReach & { novelId: string },
    One<RevisionEntry[]>
  >((novelId, reach) => ({ novelId, ...reach })),
  getOne: askFor<string, One<NovelRevision | null>>(),
  create: write<NovelRevisionCreateInput, One<NovelRevision>>(),
});

export const scenesToLabels = area('scenes-to-labels', {
  create: write<SceneLabelLink, One<SceneLabelLink & { id: SceneLinkId }>>(),
  delete: write<SceneLinkId, One<(SceneLabelLink & { id: SceneLinkId }) | null>>(),
});

export const scenesToLoreEntries = area('scenes-to-lore-entries', {
  create: write<SceneLoreLink, One<SceneLoreLink & { id: SceneLinkId }>>(),
  delete: write<SceneLinkId, One<(SceneLoreLink & { id: SceneLinkId }) | null>>(),
});

export const novelStructureEvents = {
  onChange: push<NovelStructureChangedEvent>('novel-structure:changed'),
};
