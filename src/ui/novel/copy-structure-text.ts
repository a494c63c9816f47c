/*
 * Reduces a scene, a chapter or an act to a list of scenes, then joins their plain texts with a
 * blank line between them and writes the result to the clipboard. The three functions share one
 * `copy`, where `kind` only selects the notice.
 */
import { useMemo } from 'react';
import { useNotify } from 'react-admin';
import { docToPlainText, withWrittenDividers } from '#shared/documents/index';
import type { StructureAct, StructureChapter, StructureScene } from './novel-structure';
import { useLatestText } from './use-scene-texts';

/** Copies the text of a scene, a chapter or an act, including unsaved changes. */
export function useCopyStructureText() {
  const notify = useNotify();
  const latestText = useLatestText();
  return useMemo(() => {
    const copy = async (kind: string, scenes: readonly Pick<StructureScene, 'id'>[]) => {
      try {
        const texts: string[] = [];
        // The texts are awaited one by one and keep the order of the scenes. If one fails, the
        // clipboard stays as it was.
        for (const { id } of scenes) texts.push(docToPlainText(withWrittenDividers(await latestText(id))));
        await navigator.clipboard.writeText(texts.join('\n\n'));
        notify(`novels.notices.copied.${kind}`, { type: 'info' });
      } catch (error) {
        console.error('Clipboard copy failed:', error);
        notify(`novels.notices.copyFailed.${kind}`, { type: 'error' });
      }
    };
    return {
      copyScene: (scene: Pick<StructureScene, 'id'>) => copy('scene', [scene]),
      copyChapter: ({ scenes }: StructureChapter) => copy('chapter', scenes),
      copyAct: ({ chapters }: StructureAct) =>
        copy(
          'act',
          chapters.flatMap(({ scenes }) => scenes),
        ),
    };
  }, [latestText, notify]);
}
