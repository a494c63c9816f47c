import { createContext, type ReactNode, type RefObject, useContext, useMemo, useRef } from 'react';
import { useOpenNovelId } from '../kit/records/refreshers';
import { type NovelStructure, useLoadedStructure } from './novel-structure';
import { SceneTexts, textsOf } from './scene-texts';

interface NovelEditor {
  /** The open novel with its acts, chapters and scenes; null while it loads, and when there is no such novel. */
  novelStructure: NovelStructure | null;
  isLoading: boolean;
  /** Why there is nothing to show. A reload that fails leaves what is shown. */
  error: Error | null;
  refetch: () => Promise<void>;
  /** What is written in the scenes. A screen that shows it calls `useSceneTexts`. */
  texts: SceneTexts;
}

const NovelEditorContext = createContext<NovelEditor | null>(null);

interface LatestNovel extends Pick<NovelEditor, 'texts' | 'refetch'> {
  structure: RefObject<NovelStructure | null>;
}

const LatestNovelContext = createContext<LatestNovel | null>(null);

/** The open novel, for everything around it: bars, sidebar, manuscript, storyboard, chats. */
export function NovelEditorProvider({ children }: { children: ReactNode }) {
  const novelId = useOpenNovelId();
  const structure = useLoadedStructure(novelId ?? undefined);
  const texts = useMemo(() => (novelId ? textsOf(novelId) : new SceneTexts()), [novelId]);
  const value = useMemo(() => ({ ...structure, texts }), [structure, texts]);
  const { novelStructure, refetch } = structure;
  const latest = useRef(novelStructure);
  latest.current = novelStructure;
  const latestNovel = useMemo(() => ({ structure: latest, texts, refetch }), [texts, refetch]);
  return (
    <NovelEditorContext value={value}>
      <LatestNovelContext value={latestNovel}>{children}</LatestNovelContext>
    </NovelEditorContext>
  );
}

export function useNovelEditor(): NovelEditor {
  const editor = useContext(NovelEditorContext);
  if (!editor) throw new Error('useNovelEditor must be used within a NovelEditorProvider');
  return editor;
}

/** The same for what stands in every scene: a new scene does not draw all others again. */
export function useLatestNovel(): LatestNovel {
  const novel = useContext(LatestNovelContext);
  if (!novel) throw new Error('useLatestNovel must be used within a NovelEditorProvider');
  return novel;
}

/** The same, by the name under which screens load the structure. */
export const useNovelStructure = useNovelEditor;
