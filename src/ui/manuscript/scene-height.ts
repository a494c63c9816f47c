import { useState } from 'react';
import type { StructureScene } from '../novel/novel-structure';

const frame = 130;
const perCharacter = 0.28;

/**
 * About how high scenes will be, for a scrollbar that tells the truth before they are drawn. It never changes: when what
 * is around the reader expects another height, the browser lets go of their place.
 */
export function useExpectedHeight(scenes: readonly Pick<StructureScene, 'textLength'>[]): number {
  const [height] = useState(() => scenes.reduce((sum, scene) => sum + expectedHeight(scene), 0));
  return height;
}

const expectedHeight = ({ textLength }: Pick<StructureScene, 'textLength'>) =>
  Math.round(frame + (textLength ?? 0) * perCharacter);
