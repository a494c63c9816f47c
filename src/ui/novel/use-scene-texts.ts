import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useLatestNovel, useNovelEditor } from './NovelEditorProvider';
import { scenesOf } from './novel-structure';

/**
 * Reads the texts of the whole novel, and again those that change. Screens that show texts or word counts must call it
 * once. The other hooks in this file read nothing.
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

/** The stored text of a scene; undefined until it has been read. */
export function useStoredText(sceneId: string) {
  const { texts } = useLatestNovel();
  return useSyncExternalStore(texts.subscribe, () => texts.stored(sceneId));
}

/** The current word count of several scenes. */
export function useWordsOf(sceneIds: readonly string[]): number {
  const { texts } = useLatestNovel();
  return useSyncExternalStore(texts.subscribe, () => texts.wordsOf(sceneIds));
}

/** The word count of the novel; null until all texts have been read. */
export function useWordCount(): number | null {
  const { texts } = useLatestNovel();
  return useSyncExternalStore(texts.subscribe, () => texts.wordCount);
}

/** Returns a function for the current text of a scene, including unsaved changes. */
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
