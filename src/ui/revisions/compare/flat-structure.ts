/*
 * Turns the nested acts of a draft or revision into maps by id. Each chapter keeps the id of its
 * act and each scene that of its chapter, so the way back up is not lost.
 */
import type { NovelStructureSnapshot } from '#shared/records/revisions';
import { buildSceneNumbersByChapter, type SceneNumbers } from '#shared/scene-labels';

type SnapshotAct = NovelStructureSnapshot['acts'][number];
type SnapshotChapter = SnapshotAct['chapters'][number];
type SnapshotScene = SnapshotChapter['scenes'][number];

export interface FlatChapter extends Omit<SnapshotChapter, 'scenes'> {
  actId: string;
}
interface FlatScene extends SnapshotScene {
  chapterId: string;
}

/** The chapters and scenes of a draft or revision, in story order. */
export interface FlatNovelStructure {
  chapters: ReadonlyMap<string, FlatChapter>;
  scenes: ReadonlyMap<string, FlatScene>;
  sceneNumbers: ReadonlyMap<string, SceneNumbers>;
}

/**
 * A map keeps the order of insertion, and with it the story order. If an id occurs twice, the
 * later row replaces the earlier one in its place.
 */
const byId = <Row extends { id: string }>(rows: Row[]) => new Map(rows.map((row) => [row.id, row]));

export function flattenNovelStructure(acts: readonly SnapshotAct[]): FlatNovelStructure {
  const chapters = acts.flatMap((act) => act.chapters.map((chapter) => ({ ...chapter, actId: act.id })));
  const scenes = chapters.flatMap((chapter) =>
    chapter.scenes.map((scene) => ({ ...scene, chapterId: chapter.id })),
  );
  return { chapters: byId(chapters), scenes: byId(scenes), sceneNumbers: buildSceneNumbersByChapter(scenes) };
}

/**
 * Goes through all scenes at each call. An unknown chapter gives an empty list.
 */
export const scenesIn = ({ scenes }: FlatNovelStructure, chapterId: string): FlatScene[] =>
  [...scenes.values()].filter((scene) => scene.chapterId === chapterId);
