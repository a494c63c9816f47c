import type { ReactNode } from 'react';
import type { StructureScene } from '../novel/novel-structure';
import { useExpectedHeight } from './scene-height';

interface Stretch<Item> {
  /** Stays while scenes come and go around it. */
  key: string;
  items: Item[];
}

/** By the end of its random id a scene closes a stretch, so that an added or deleted one moves few others. */
const endings = '08';

/** Short runs of scenes, about eight each; at least one, which may be empty. */
export function stretchesOf<Item extends { scene: { id: string } }>(list: readonly Item[]): Stretch<Item>[] {
  const stretches: Stretch<Item>[] = [{ key: 'start', items: [] }];
  for (const item of list) {
    const last = stretches.at(-1)!;
    const before = last.items.at(-1)?.scene.id;
    if (before && endings.includes(before.at(-1)!)) stretches.push({ key: before, items: [item] });
    else last.items.push(item);
  }
  return stretches;
}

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
