/*
 * Loads the scenes of the current novel and works out where each one stands, as the common basis
 * of the scene searches. The scene numbers are built once per call from the full list, and the
 * returned function keeps them. A caller can therefore filter the scenes first and still get the
 * right number for each.
 */
import {
  buildSceneNumbersByChapter,
  formatSceneLabelWithSubtitle,
  positionToNumber,
  resolveSceneNumber,
} from '#shared/scene-labels';
import type { ScenesModel } from '../../../story/scenes';
import type { ToolCall } from '../tool';

type SceneWithDetails = ReturnType<ScenesModel['getAllWithDetailsForNovel']>[number];

/** Reads the scenes of the novel in story order, with a function that describes the place of each one. */
export function readScenes(call: ToolCall) {
  const scenes = call.scenes.getAllWithDetailsForNovel(call.novelId);
  const numbers = buildSceneNumbersByChapter(scenes);
  const describeSceneLocation = ({ id, subtitle, position, chapter }: SceneWithDetails) => {
    const { act } = chapter;
    const sceneNumber = resolveSceneNumber(id, numbers.get(chapter.id), position);
    return {
      sceneId: id,
      sceneTitle: formatSceneLabelWithSubtitle(chapter, { number: sceneNumber, subtitle }),
      actId: act.id,
      actTitle: act.title,
      actNumber: positionToNumber(act.position),
      chapterId: chapter.id,
      chapterTitle: chapter.title,
      chapterNumber: positionToNumber(chapter.position),
      sceneNumber,
    };
  };
  return { scenes, describeSceneLocation };
}

/**
 * Derived from the returned object, so a field added there also reaches the matches of the phrase
 * search.
 */
export type SceneLocation = ReturnType<ReturnType<typeof readScenes>['describeSceneLocation']>;
