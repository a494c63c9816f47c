/*
 * Shares the open novel's structure, the time it was set and a word count through a React context.
 * A screen inside the provider hands over what it loaded with `setNovelStructure`, and components
 * elsewhere under the same provider read it through `useNovelEditor`. Nothing is fetched here, so
 * the structure stays null until a caller sets it.
 */
import { createContext, type ReactNode, useCallback, useContext, useMemo, useState } from 'react';
import type { Label } from '#shared/records/labels';
import type { Novel } from '#shared/records/novels';
import type { Act, Chapter, Scene } from '#shared/records/structure';

export interface StructureScene extends Scene {
  labels: Label[];
  manuallyAddedLoreEntryIds: string[];
}
/**
 * The inherited `scenes` is dropped and declared again, so that labels and lore ids are typed on
 * scenes reached through the tree.
 */
export interface StructureChapter extends Omit<Chapter, 'scenes'> {
  scenes: StructureScene[];
}
export interface StructureAct extends Omit<Act, 'chapters'> {
  chapters: StructureChapter[];
}
/** A novel with its acts, chapters and scenes in one tree. */
export interface NovelStructure extends Novel {
  acts: StructureAct[];
}

interface NovelEditor {
  /** Null until a screen has loaded it. */
  novelStructure: NovelStructure | null;
  /** Milliseconds since the epoch; 0 without a structure. */
  novelStructureUpdatedAt: number;
  setNovelStructure: (structure: NovelStructure | null, updatedAt?: number) => void;
  wordCount: number;
  setWordCount: (count: number) => void;
}

const NovelEditorContext = createContext<NovelEditor | null>(null);

/** The open novel as last seen, for everything around the manuscript: bars, sidebar, menus. */
export function NovelEditorProvider({ children }: { children: ReactNode }) {
  // Structure and time share one state, so no render sees a new structure with an old time.
  const [known, setKnown] = useState<{ structure: NovelStructure | null; at: number }>({
    structure: null,
    at: 0,
  });
  const [wordCount, setWordCount] = useState(0);
  const setNovelStructure = useCallback((structure: NovelStructure | null, updatedAt = Date.now()) => {
    // Null resets the time even if one is passed: `setNovelStructure(null, 5000)` stores 0.
    setKnown({ structure, at: structure ? updatedAt : 0 });
  }, []);
  const value = useMemo(
    () => ({
      novelStructure: known.structure,
      novelStructureUpdatedAt: known.at,
      setNovelStructure,
      wordCount,
      setWordCount,
    }),
    [known, setNovelStructure, wordCount],
  );
  return <NovelEditorContext.Provider value={value}>{children}</NovelEditorContext.Provider>;
}

export function useNovelEditor(): NovelEditor {
  const editor = useContext(NovelEditorContext);
  if (!editor) throw new Error('useNovelEditor must be used within a NovelEditorProvider');
  return editor;
}
