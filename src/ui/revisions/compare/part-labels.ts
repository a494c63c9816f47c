/*
 * Builds the functions that name the parts of a novel. Acts and chapters are named from their own
 * heading, but a scene is looked up in a given structure, since its chapter and number can differ
 * between two sides. Each call returns new functions, so they are no stable dependency for a hook.
 */
import type { StructureMode } from '#shared/records/novels';
import { formatSceneLabel, formatSceneLabelWithSubtitle, positionToNumber } from '#shared/scene-labels';
import { useTexts } from '../../i18n/use-texts';
import { shownTitle } from '../../kit/records/default-names';
import { usePartName } from '../../novel/part-names';
import type { FlatNovelStructure } from './flat-structure';

interface Heading {
  position?: number | null;
  title?: string | null;
}

/** Labels for acts, chapters and scenes, numbered by their position in the draft or revision. */
export function usePartLabels(mode: StructureMode) {
  const translate = useTexts();
  const nameOf = usePartName();
  const labelOf = (kind: 'act' | 'chapter', { position, title }: Heading, separator: string) => {
    // Without a title this name is the whole label, and the separator is dropped.
    const name = nameOf(kind, positionToNumber(position));
    return title ? `${name}${separator}${shownTitle(kind, title)}` : name;
  };
  const sceneLabel =
    (format: typeof formatSceneLabel) => (structure: FlatNovelStructure, sceneId: string) => {
      const scene = structure.scenes.get(sceneId);
      // Null lets the caller try the other side, as `buildRevisionComparison` does.
      if (!scene) return null;
      // The chapter is there, since `flattenNovelStructure` takes each scene's `chapterId` from a
      // chapter of the same structure.
      const { position, title } = structure.chapters.get(scene.chapterId)!;
      const number = structure.sceneNumbers.get(scene.chapterId)!.get(sceneId)!;
      const options = { includeChapter: mode !== 'scenes_only', nameOf };
      return format(
        { position, title: title && shownTitle('chapter', title) },
        { number, subtitle: scene.subtitle },
        options,
      );
    };
  return {
    untitledNovel: translate('novels.diffMock.untitledNovel'),
    act: (act: Heading) => labelOf('act', act, ' — '),
    chapter: (chapter: Heading) => labelOf('chapter', chapter, ': '),
    scene: sceneLabel(formatSceneLabel),
    sceneWithSubtitle: sceneLabel(formatSceneLabelWithSubtitle),
  };
}

export type PartLabels = ReturnType<typeof usePartLabels>;
