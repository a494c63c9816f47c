/*
 * Declares the requests for the story's acts, chapters and scenes, their revisions, and the links
 * from scenes to labels and lore entries. Outlines and scene texts are fetched separately. Changes
 * are synchronous writes, so a move sent after a creation is handled after it, and a push reports
 * changes of the structure.
 */
import type { EditorDocument } from '../documents/document';
import type { ListParams, ListResult } from '../records/common';
import type { NovelStructureChangedEvent } from '../records/events';
import type {
  NovelRevision,
  NovelRevisionCreateInput,
  RevisionEntry,
  RevisionFilter,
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
import {
  area,
  type Done,
  type One,
  packedRequest,
  push,
  records,
  request,
  requestWith,
  write,
} from './define';

/** A move gives the complete new order of both parents. */
interface Move {
  /**
   * The parent that loses the item, without it: moving `s2` out of `s1, s2` gives `['s1']`.
   */
  fromOrder: string[];
  /**
   * The parent that receives it, with the item in its new place: `['s3', 's2']` when `s2` goes
   * behind `s3`.
   */
  toOrder: string[];
}
export type ChapterMove = Move & { chapterId: string; fromActId: string; toActId: string };
export type SceneMove = Move & { sceneId: string; fromChapterId: string; toChapterId: string };

/** The text of a scene, and the time at which it was stored. */
export interface SceneText {
  id: string;
  /**
   * Null stands for a scene without a document, so callers must handle it.
   */
  content: EditorDocument | null;
  updatedAt: string;
}

/** The id of a link, `sceneId:otherId`. */
type SceneLinkId = string;

export const acts = area('acts', {
  ...records<Act, ActInput, ActPatch>(),
  /** All acts with chapters and scenes, but without the texts, which `scenes.getTexts` returns. */
  getOutline: requestWith<string, One<Act[]>>(),
  reorder: write<{ novelId: string; actOrder: string[] }, Done>(),
});

export const chapters = area('chapters', {
  ...records<Chapter, ChapterInput, ChapterPatch>(),
  reorder: write<{ actId: string; chapterOrder: string[] }, Done>(),
  move: write<ChapterMove, Done>(),
});

/**
 * `reorder` stays within one chapter. A scene that changes its chapter needs `move`, which carries
 * the order of both chapters in one write, so neither is stored without the other being known.
 */
export const scenes = area('scenes', {
  ...records<Scene, SceneInput, ScenePatch>(),
  getTexts: requestWith<string[], One<SceneText[]>>(),
  reorder: write<{ chapterId: string; sceneOrder: string[] }, Done>(),
  move: write<SceneMove, Done>(),
});

/**
 * Revisions can be created and read here, but not updated or deleted. `storeTyped` sets `writes`
 * by hand because `write` always expects a payload; `area` copies the mark along with the other
 * fields.
 */
export const sceneRevisions = area('scene-revisions', {
  getList: requestWith<ListParams | undefined, ListResult<SceneRevision>>(),
  getOne: requestWith<string, One<SceneRevision | null>>(),
  getMany: requestWith<string[], One<SceneRevision[]>>(),
  create: write<SceneRevisionCreateInput, One<SceneRevision>>(),
  /** Stores the text typed so far as revisions. The program also does this before any other change of the story. */
  storeTyped: { ...request<Done>(), writes: true as const },
});

/**
 * `getHistory('n1')` sends just `{ novelId: 'n1' }`, as spreading a missing filter adds nothing.
 * With a filter, its fields lie beside the novel's id.
 */
export const novelRevisions = area('novel-revisions', {
  getList: requestWith<ListParams | undefined, ListResult<NovelRevision>>(),
  getHistory: packedRequest<
    [novelId: string, filter?: RevisionFilter],
    RevisionFilter & { novelId: string },
    One<RevisionEntry[]>
  >((novelId, filter) => ({ novelId, ...filter })),
  getOne: requestWith<string, One<NovelRevision | null>>(),
  create: write<NovelRevisionCreateInput, One<NovelRevision>>(),
});

/**
 * A link is removed by its combined id, such as `s1:l4`, and the reply may be null.
 */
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
