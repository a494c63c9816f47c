import type { ActsModel } from '../../src/main/story/acts';
import { docToPlainText } from '../../src/shared/documents/index';

/**
 * The outline of a novel: the title of each act, with the title of each chapter, with the name and text of each scene.
 */
export type Outline = [string, [string, string[]][]][];

export function readOutline(acts: ActsModel, novelId = 'novel'): Outline {
  const { data } = acts.list({ perPage: 500, filter: { novelId } });
  return data.map(({ title = '', chapters = [] }) => [
    title,
    chapters.map(({ title, scenes = [] }) => [
      title,
      scenes.map(({ subtitle, content }) => [subtitle, docToPlainText(content)].filter(Boolean).join(': ')),
    ]),
  ]);
}
