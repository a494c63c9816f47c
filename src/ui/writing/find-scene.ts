import { positionToNumber } from '#shared/scene-labels';
import { useTexts } from '../i18n/use-texts';
import { useLatestNovel } from '../novel/NovelEditorProvider';
import { chaptersOf } from '../novel/novel-structure';
import { sceneNumber, usePartName } from '../novel/part-names';

/** Finds a scene of the open novel, and a label such as "The Weir > High water > Scene 2". If it is gone, "The Weir". */
export function useFindScene() {
  const translate = useTexts();
  const nameOf = usePartName();
  const { structure } = useLatestNovel();
  return (sceneId: string) => {
    const chapters = structure.current ? chaptersOf(structure.current) : [];
    const chapter = chapters.find(({ scenes }) => scenes.some(({ id }) => id === sceneId));
    const scene = chapter?.scenes.find(({ id }) => id === sceneId);
    const names = [structure.current?.title.trim() || translate('system.appStateIndicator.novel.untitled')];
    if (chapter && scene)
      names.push(
        chapter.title.trim() || nameOf('chapter', positionToNumber(chapter.position)),
        scene.subtitle?.trim() || nameOf('scene', sceneNumber(scene, chapter)),
      );
    return { scene, label: names.join(' > ') };
  };
}
