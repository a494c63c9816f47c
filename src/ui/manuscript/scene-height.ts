import { docToPlainText } from '#shared/documents/index';
import type { SceneContent } from './scene-texts';

const usualScene = 4000;
const frame = 130;
const lineHeight = 27;
const lineLength = 82;
const paragraphGap = 20;

const known = new WeakMap<object, number>();

/** About how high a scene will be, for a scrollbar that tells the truth before the scene is drawn. */
export function expectedHeight(content: SceneContent | undefined): number {
  if (!content) return content === null ? frame : usualScene;
  const height = known.get(content) ?? measure(content);
  known.set(content, height);
  return height;
}

function measure(content: object): number {
  const paragraphs = docToPlainText(content).split('\n\n');
  const lines = paragraphs.reduce((sum, { length }) => sum + Math.max(1, Math.ceil(length / lineLength)), 0);
  return frame + lines * lineHeight + (paragraphs.length - 1) * paragraphGap;
}
