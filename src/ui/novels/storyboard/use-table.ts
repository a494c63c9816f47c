import { useMemo, useRef } from 'react';
import { flushSync } from 'react-dom';
import { focusField } from '../../kit/keys/focus-new-field';
import { useCopyStructureText } from '../../novel/copy-structure-text';
import type { NovelStructure, StructureAct, StructureChapter } from '../../novel/novel-structure';
import { useStructureActions } from '../../novel/structure-actions';
import { useLaidOutActs } from './laid-out-acts';
import type { StoryboardActions } from './storyboard-context';

export type Table = ReturnType<typeof useTable>;

/** The acts as they lie there, and everything that the writer does with them. */
export function useTable({ id: novelId, structureMode, acts: storedActs }: NovelStructure) {
  const acts = useLaidOutActs(storedActs);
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
    /** For a novel that shows no acts: all its chapters lie in the first. */
    orderChapters: (next: StructureChapter[]) => firstAct && structure.handleChapterOrder(next, firstAct.id),
    /** For a novel that shows only scenes: they all lie in the first chapter. */
    orderScenes: (next: StructureChapter['scenes']) =>
      firstChapter && structure.handleSceneOrder(next, firstChapter.id),
  };
}

/** For what is called later and need not draw anything again. */
function useLatest<Value>(value: Value) {
  const latest = useRef(value);
  latest.current = value;
  return latest;
}

/** The field of a summary comes when the pointer does. */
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
