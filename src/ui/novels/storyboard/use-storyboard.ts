import { useMemo, useRef } from 'react';
import { flushSync } from 'react-dom';
import { focusField } from '../../kit/keys/focus-new-field';
import { useCopyStructureText } from '../../novel/copy-structure-text';
import type { NovelStructure, StructureAct, StructureChapter } from '../../novel/novel-structure';
import { useStructureActions } from '../../novel/structure-actions';
import { useActsWhileDragging } from './acts-while-dragging';
import type { StoryboardActions } from './storyboard-context';

export type Table = ReturnType<typeof useStoryboard>;

/** The acts of the storyboard and all actions on its cards. */
export function useStoryboard({ id: novelId, structureMode, acts: storedActs }: NovelStructure) {
  const acts = useActsWhileDragging(storedActs);
  const actsRef = useRef(acts);
  actsRef.current = acts;
  const structure = useStructureActions(actsRef);
  const copies = useLatest(useCopyStructureText());

  const cardActions = useMemo<StoryboardActions>(
    () => ({
      novelId,
      structureMode,
      onChapterMoveEnd: structure.handleChapterDrop,
      onSceneDrop: structure.handleSceneDrop,
      onCopyScene: (scene) => copies.current.handleCopySceneText(scene),
      onCopyChapter: (chapter) => copies.current.handleCopyChapterText(chapter),
      onCopyAct: (act) => copies.current.handleCopyActText(act),
      onDeleteScene: structure.handleDeleteScene,
      onDeleteChapter: structure.handleDeleteChapter,
      onDeleteAct: structure.handleDeleteAct,
      onAddScene: (chapterId) => enterSummary(newScene(structure.handleAddScene(chapterId))),
      onAddChapter: (actId) => focusField(newChapter(structure.handleAddChapter(actId))),
    }),
    [novelId, structureMode, structure, copies],
  );
  const [firstAct] = acts;
  const firstChapter = firstAct?.chapters[0];
  return {
    acts,
    cardActions,
    addAct: () => focusField(newAct(structure.handleAddAct(novelId))),
    orderActs: (next: StructureAct[]) => structure.handleActDrop(next, novelId),
    /** Sorts the chapters of a novel without visible acts. They all belong to the first act. */
    orderChapters: (next: StructureChapter[]) => firstAct && structure.handleChapterOrder(next, firstAct.id),
    /** Sorts the scenes of a novel without visible chapters. They all belong to the first chapter. */
    orderScenes: (next: StructureChapter['scenes']) =>
      firstChapter && structure.handleSceneOrder(next, firstChapter.id),
  };
}

/** A ref with the latest value, for callbacks that must not change when it does. */
function useLatest<Value>(value: Value) {
  const latest = useRef(value);
  latest.current = value;
  return latest;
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
