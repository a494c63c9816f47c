import { createContext, type ReactNode, type RefObject, useContext, useMemo, useRef } from 'react';
import type { Novel } from '#shared/records/novels';
import { useOpenNovelId } from '../kit/open-novel-id';
import { createRequiredContext } from '../kit/required-context';
import { type NovelStructure, useLoadedStructure } from './novel-structure';
import { SceneTexts, textsOf } from './scene-texts';

interface NovelEditor {
  /** The open novel with its acts, chapters and scenes; null while it loads, and when there is no such novel. */
  novelStructure: NovelStructure | null;
  isLoading: boolean;
  /** The error of the first read. If a later read fails, the page keeps showing the old data. */
  error: Error | null;
  refetch: () => Promise<void>;
  /** The texts of the scenes. Screens that show them must call `useSceneTexts`. */
  texts: SceneTexts;
}

export const [NovelEditorContext, useNovelEditor] = createRequiredContext<NovelEditor>(
  'useNovelEditor must be used within a NovelEditorProvider',
);

/** The open novel for event handlers. Their components do not render again when it changes. */
interface LatestNovel extends Pick<NovelEditor, 'texts' | 'refetch'> {
  structure: RefObject<NovelStructure | null>;
}

const OpenNovelContext = createContext<Novel | null>(null);
export const [LatestNovelContext, useLatestNovel] = createRequiredContext<LatestNovel>(
  'useLatestNovel must be used within a NovelEditorProvider',
);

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
      <LatestNovelContext value={latestNovel}>
        <OpenNovelContext value={structure.novel}>{children}</OpenNovelContext>
      </LatestNovelContext>
    </NovelEditorContext>
  );
}

/** The open novel without its parts; null while it loads. It does not render when acts, chapters or scenes change. */
export const useOpenNovel = (): Novel | null => useContext(OpenNovelContext);
