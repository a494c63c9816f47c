import { Act, Chapter, Scene } from '#shared/records/structure';
import { readEach, readRow } from '../records/listing';

/**
 * Acts and chapters with everything in them. A whole is validated at once, which is quicker than part by part and almost
 * always succeeds. Otherwise the damaged parts are found and left out.
 */
export const readAct = (act: { chapters: object[] }): Act =>
  Act.safeParse(act).data ?? readRow(Act, 'act', { ...act, chapters: readEach(act.chapters, readChapter) });

export const readChapter = (chapter: { scenes?: object[] }): Chapter =>
  Chapter.safeParse(chapter).data ??
  readRow(Chapter, 'chapter', { ...chapter, scenes: readEach(chapter.scenes ?? [], readScene) });

const readScene = (scene: object) => readRow(Scene, 'scene', scene);
