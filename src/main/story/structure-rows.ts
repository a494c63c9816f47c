import { Act, Chapter, Scene } from '#shared/records/structure';
import { readEach, readRow } from '../records/listing';

type With<Field extends string> = { [Name in Field]: object[] };

/** Reads an act with its chapters and scenes, and leaves out damaged ones. */
export function readAct(act: With<'chapters'>): Act {
  return (
    readWhole(Act, act) ?? readRow(Act, 'act', { ...act, chapters: readEach(act.chapters, readChapter) })
  );
}

export function readChapter(chapter: object): Chapter {
  const { scenes = [] } = chapter as Partial<With<'scenes'>>;
  const validScenes = () => readEach(scenes, (scene) => readRow(Scene, 'scene', scene));
  return readWhole(Chapter, chapter) ?? readRow(Chapter, 'chapter', { ...chapter, scenes: validScenes() });
}

/** Validates a row with everything in it at once. That is quicker than one by one, and almost always succeeds. */
const readWhole = <Row>(schema: { safeParse(row: unknown): { data?: Row } }, row: object) =>
  schema.safeParse(row).data;
