import { useTranslate } from 'react-admin';
import type { StructureMode } from '#shared/records/novels';
import { formatSceneLabelWithSubtitle, type PartKind, positionToNumber } from '#shared/scene-labels';
import type { StructureChapter, StructureScene } from './novel-structure';

/** "Chapter 3": the number by which headings, cards and outline call a part of the novel, in the page's language. */
export function usePartName() {
  const translate = useTranslate();
  return (kind: PartKind, number: number | string) => translate(`novels.parts.${kind}`, { number });
}

/** "Chapter 2: Arrival - Scene 3: The ferry", as far as the novel has chapters to be seen. */
export function useSceneName(scene: StructureScene, chapter: StructureChapter, mode: StructureMode): string {
  const nameOf = usePartName();
  const { subtitle } = scene;
  const options = { includeChapter: mode !== 'scenes_only', nameOf };
  return formatSceneLabelWithSubtitle(chapter, { number: sceneNumber(scene, chapter), subtitle }, options);
}

export const sceneNumber = ({ id, position }: StructureScene, { scenes }: StructureChapter) =>
  scenes.findIndex((scene) => scene.id === id) + 1 || positionToNumber(position);

const shownParts: Record<StructureMode, PartKind[]> = {
  acts_chapters_scenes: ['act', 'chapter', 'scene'],
  chapters_scenes: ['chapter', 'scene'],
  scenes_only: ['scene'],
};

/** The first level belongs to the novel's title, the next to the largest parts that are shown. */
export const headingTag = (kind: PartKind, mode: StructureMode = 'acts_chapters_scenes') =>
  (['h2', 'h3', 'h4'] as const)[shownParts[mode].indexOf(kind)]!;
