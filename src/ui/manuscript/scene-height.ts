import { docToPlainText } from '#shared/documents/index';
import type { SceneContent } from './scene-texts';

const usualScene = 4000;
const frame = 60;
const lineHeight = 27;
const lineLength = 78;

/** About how high a scene will be, for a scrollbar that tells the truth before the scene is drawn. */
export function expectedHeight(content: SceneContent | undefined): number {
  if (content === undefined) return usualScene;
  const lines = docToPlainText(content)
    .split('\n')
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / lineLength)), 0);
  return frame + lines * lineHeight;
}
