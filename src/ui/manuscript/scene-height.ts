import { useState } from 'react';
import type { StructureScene } from '../novel/novel-structure';

/** The average heights of an empty scene and of one more character, in pixels. */
const emptyHeight = 130;
const heightPerCharacter = 0.28;

/**
 * Estimates the height of scenes that are not rendered yet, which makes the scrollbar accurate. The estimate never
 * changes, because the browser would lose the scroll position.
 */
export function useExpectedHeight(scenes: readonly Pick<StructureScene, 'textLength'>[]): number {
  const [height] = useState(() => scenes.reduce((sum, scene) => sum + expectedHeight(scene), 0));
  return height;
}

const expectedHeight = ({ textLength }: Pick<StructureScene, 'textLength'>) =>
  Math.round(emptyHeight + (textLength ?? 0) * heightPerCharacter);
