import { useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { focusField } from '../../kit/keys/focus-new-field';
import { isDragging } from '../../kit/sorting/dragging';
import { useStore } from '../../kit/store';
import { useCopyStructureText } from '../../novel/copy-structure-text';
import type { NovelStructure, StructureAct, StructureChapter } from '../../novel/novel-structure';
import { useStructureActions } from '../../novel/structure-actions';

export type Storyboard = ReturnType<typeof useStoryboard>;

/** The acts of the storyboard and all actions on its cards. */
export function useStoryboard({ id: novelId, structureMode, acts: storedActs }: NovelStructure) {
  // While the writer drags a card, the others do not change.
  const [acts, setActs] = useState(storedActs);
  if (!useStore(isDragging) && acts !== storedActs) setActs(storedActs);
  const actsRef = useRef(acts);
  actsRef.current = acts;
  const structure = useStructureActions(actsRef);
  const copies = useCopyStructureText();

  // The object stays the same, because a change would render hundreds of cards.
  const cardActions = useMemo(
    () => ({
      novelId,
      structureMode,
      onChapterMoveEnd: structure.handleChapterDrop,
      onSceneDrop: structure.handleSceneDrop,
      onCopyScene: copies.copyScene,
      onCopyChapter: copies.copyChapter,
      onCopyAct: copies.copyAct,
      onDeleteScene: structure.handleDeleteScene,
      onDeleteChapter: structure.handleDeleteChapter,
      onDeleteAct: structure.handleDeleteAct,
      onAddScene: (chapterId?: string) => enterSummary(newScene(structure.handleAddScene(chapterId))),
      onAddChapter: (actId?: string) => focusField(newChapter(structure.handleAddChapter(actId))),
    }),
    [novelId, structureMode, structure, copies],
  );
  const [firstAct] = acts;
  const firstChapter = firstAct?.chapters[0];
  return {
    acts,
    cardActions,
    addAct: () => focusField(newAct(structure.handleAddAct())),
    orderActs: (next: StructureAct[]) => structure.handleActDrop(next),
    /** Sorts the chapters of a novel without visible acts. They all belong to the first act. */
    orderChapters: (next: StructureChapter[]) => firstAct && structure.handleChapterOrder(next, firstAct.id),
    /** Sorts the scenes of a novel without visible chapters. They all belong to the first chapter. */
    orderScenes: (next: StructureChapter['scenes']) =>
      firstChapter && structure.handleSceneOrder(next, firstChapter.id),
  };
}

/** Focuses a summary. It becomes a field only when the pointer enters it, so that event is simulated first. */
function enterSummary(selector: string) {
  flushSync(() =>
    document.querySelector(selector)?.dispatchEvent(new PointerEvent('pointerover', { bubbles: true })),
  );
  focusField(selector);
}

const newAct = (id: string) => `.act-card[data-act-id="${id}"] .card-title`;
const newChapter = (id: string) => `.chapter-card[data-chapter-id="${id}"] .card-title`;
export const summaryInCard = '.scene-card :is(.summary-text, .scene-summary .ProseMirror)';
const newScene = (id: string) => `[data-scene-id="${id}"]${summaryInCard}`;
