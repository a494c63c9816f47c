import type { ReactNode } from 'react';
import type { StructureScene } from '../novel/novel-structure';
import { useExpectedHeight } from './scene-height';

interface SceneStretchProps {
  scenes: readonly StructureScene[];
  id?: string;
  className?: string;
  children: ReactNode;
}

/** A run of scenes. The browser looks into it only when it comes near the screen. */
export function SceneStretch({ scenes, className = 'stretch', ...section }: SceneStretchProps) {
  const height = useExpectedHeight(scenes);
  return (
    <section className={className} style={{ containIntrinsicBlockSize: `auto ${height}px` }} {...section} />
  );
}
