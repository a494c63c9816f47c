import { createContext, useContext } from 'react';
import type { StructureMode } from '#shared/records/novels';
import type { Drop } from '../../kit/sorting/SortableList';
import type { StructureAct, StructureChapter, StructureScene } from '../../novel/novel-structure';

/** The actions of the cards. The object stays the same, because a change would render hundreds of cards. */
export interface StoryboardActions {
  novelId: string;
  structureMode: StructureMode;
  onChapterMoveEnd: (drop: Drop) => void;
  onSceneDrop: (drop: Drop) => void;
  onCopyScene: (scene: StructureScene) => void;
  onCopyChapter: (chapter: StructureChapter) => void;
  onCopyAct: (act: StructureAct) => void;
  onDeleteScene: (sceneId: string) => void;
  onDeleteChapter: (chapterId: string) => void;
  onDeleteAct: (actId: string) => void;
  onAddScene: (chapterId?: string) => void;
  onAddChapter: (actId: string) => void;
}

const StoryboardContext = createContext<StoryboardActions | null>(null);
export const StoryboardProvider = StoryboardContext.Provider;

export function useStoryboardContext(): StoryboardActions {
  const actions = useContext(StoryboardContext);
  if (!actions) throw new Error('useStoryboardContext must be used within a StoryboardProvider');
  return actions;
}
