import type { StructureMode } from '#shared/records/novels';
import { formatSceneLabelWithSubtitle, type PartKind, positionToNumber } from '#shared/scene-labels';
import { useTexts } from '../i18n/use-texts';
import type { StructureChapter, StructureScene } from './novel-structure';

export function usePartName() {
  const translate = useTexts();
  return (kind: PartKind, number: number | string) => translate(`novels.parts.${kind}`, { number });
}

/**
 * Returns a function for the full name of a scene, such as "Chapter 2: Arrival - Scene 3: The ferry". It leaves out
 * hidden chapters.
 */
export function useSceneName(mode: StructureMode) {
  const options = { includeChapter: mode !== 'scenes_only', nameOf: usePartName() };
  return (scene: StructureScene, chapter: StructureChapter) => {
    const label = { number: sceneNumber(scene, chapter), subtitle: scene.subtitle };
    return formatSceneLabelWithSubtitle(chapter, label, options);
  };
}

export const sceneNumber = ({ id, position }: StructureScene, { scenes }: StructureChapter) =>
  scenes.findIndex((scene) => scene.id === id) + 1 || positionToNumber(position);

/** The parts that a novel shows, from the largest to the smallest. */
export const shownParts: Record<StructureMode, PartKind[]> = {
  acts_chapters_scenes: ['act', 'chapter', 'scene'],
  chapters_scenes: ['chapter', 'scene'],
  scenes_only: ['scene'],
};

/** The heading element of a part. The title of the novel is the `h1`, the largest visible parts are `h2`. */
export const headingTag = (kind: PartKind, mode: StructureMode = 'acts_chapters_scenes') =>
  (['h2', 'h3', 'h4'] as const)[shownParts[mode].indexOf(kind)]!;
