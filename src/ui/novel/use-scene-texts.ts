import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useLatestNovel, useNovelEditor } from './NovelEditorProvider';
import { scenesOf } from './novel-structure';

/**
 * Reads the texts of the whole novel, the nearest to a scene first, and again whatever has changed. Screens that show
 * texts or word counts call it once; the other hooks here only look.
 */
export function useSceneTexts(nearestTo?: string): { error: Error | null } {
  const { novelStructure, texts } = useNovelEditor();
  const [error, setError] = useState<Error | null>(null);
  const scenes = useMemo(() => novelStructure && scenesOf(novelStructure), [novelStructure]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: where the writer goes later changes no order
  useEffect(() => {
    if (scenes) texts.read(scenes, nearestTo).then(() => setError(null), setError);
  }, [scenes, texts]);
  return { error };
}

/** A scene's text as the program has it; undefined until it has been read. */
export function useStoredText(sceneId: string) {
  const { texts } = useLatestNovel();
  return useSyncExternalStore(texts.subscribe, () => texts.stored(sceneId));
}

/** The words of these scenes together, as they are now. */
export function useWordsOf(sceneIds: readonly string[]): number {
  const { texts } = useLatestNovel();
  return useSyncExternalStore(texts.subscribe, () => texts.wordsOf(sceneIds));
}

/** The words of the novel; null until it has been read. */
export function useWordCount(): number | null {
  const { texts } = useLatestNovel();
  return useSyncExternalStore(texts.subscribe, () => texts.wordCount);
}

/** What a scene holds at this moment, saved or not, for copies and exports from the page. */
export function useLatestText() {
  const { structure, texts } = useLatestNovel();
  return useCallback(
    async (sceneId: string) => {
      if (texts.latest(sceneId) === undefined && structure.current)
        await texts.read(scenesOf(structure.current), sceneId);
      return texts.latest(sceneId) ?? null;
    },
    [structure, texts],
  );
}
