import type { ReactNode } from 'react';
import type { StructureScene } from '../novel/novel-structure';
import { useExpectedHeight } from './scene-height';

interface SceneChunkProps {
  scenes: readonly StructureScene[];
  id?: string;
  className?: string;
  children: ReactNode;
}

/** A few consecutive scenes. The browser skips them as a whole until they are near the screen. */
export function SceneChunk({ scenes, className = 'chunk', ...section }: SceneChunkProps) {
  const height = useExpectedHeight(scenes);
  return (
    <section className={className} style={{ containIntrinsicBlockSize: `auto ${height}px` }} {...section} />
  );
}
