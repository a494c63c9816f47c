import { Act, Chapter, Scene } from '#shared/records/structure';
import { readEach, readRow } from '../records/listing';

type With<Field extends string> = { [Name in Field]: object[] };

/** An act with its chapters. What is damaged in it is left out by itself. */
export function readAct(act: With<'chapters'>): Act {
  return whole(Act, act) ?? readRow(Act, 'act', { ...act, chapters: readEach(act.chapters, readChapter) });
}

export function readChapter(chapter: object): Chapter {
  const { scenes = [] } = chapter as Partial<With<'scenes'>>;
  const sound = () => readEach(scenes, (scene) => readRow(Scene, 'scene', scene));
  return whole(Chapter, chapter) ?? readRow(Chapter, 'chapter', { ...chapter, scenes: sound() });
}

/** Nearly always it is sound as a whole. */
const whole = <Row>(schema: { safeParse(row: unknown): { data?: Row } }, row: object) =>
  schema.safeParse(row).data;
