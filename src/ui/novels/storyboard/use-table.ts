import { useMemo, useRef } from 'react';
import { enterNew } from '../../kit/enter';
import { useCopyStructureText } from '../../novel/copy-structure-text';
import { useNovelStructure } from '../../novel/NovelEditorProvider';
import type { NovelStructure, StructureAct, StructureChapter } from '../../novel/novel-structure';
import { useHistoryRefresh, useStructureActions } from '../../novel/structure-actions';
import { useLaidOutActs } from './laid-out-acts';
import type { StoryboardActions } from './storyboard-context';

export type Table = ReturnType<typeof useTable>;

/** The acts as they lie there, and everything that the writer does with them. */
export function useTable({ id: novelId, structureMode, acts: storedActs }: NovelStructure) {
  const { refetch } = useNovelStructure();
  const refreshHistory = useHistoryRefresh();
  const { acts, layOut, whileSaving } = useLaidOutActs(storedActs);
  const actsRef = useRef(acts);
  actsRef.current = acts;
  const structure = useStructureActions({ refetch, actsRef });
  const copies = useLatest(useCopyStructureText());

  const { isCreating, handleAddAct, handleAddChapter, handleAddScene } = structure;
  const { handleChapterDrop, handleSceneDrop, handleDeleteAct, handleDeleteChapter, handleDeleteScene } =
    structure;
  const cardActions = useMemo<StoryboardActions>(
    () => ({
      novelId,
      structureMode,
      onChapterOrderChange: (actId, chapters) =>
        layOut((laid) => laid.map((act) => (act.id === actId ? { ...act, chapters } : act))),
      onChapterMoveEnd: (drop) => whileSaving(handleChapterDrop(drop)),
      onSceneListUpdate: (chapterId, scenes) =>
        layOut((laid) =>
          laid.map((act) => withChapter(act, chapterId, (chapter) => ({ ...chapter, scenes }))),
        ),
      onSceneDrop: (drop) => whileSaving(handleSceneDrop(drop)),
      onCopyScene: (scene) => copies.current.handleCopySceneText(scene),
      onCopyChapter: (chapter) => copies.current.handleCopyChapterText(chapter),
      onCopyAct: (act) => copies.current.handleCopyActText(act),
      onDeleteScene: handleDeleteScene,
      onDeleteChapter: handleDeleteChapter,
      onDeleteAct: handleDeleteAct,
      onAddScene: (chapterId) => enterNew(handleAddScene(chapterId), newScene),
      onAddChapter: (actId) => enterNew(handleAddChapter(actId), newChapter),
      onLabelChange: async () => {
        await refetch();
        refreshHistory();
      },
    }),
    [
      novelId,
      structureMode,
      layOut,
      whileSaving,
      handleChapterDrop,
      handleSceneDrop,
      copies,
      handleDeleteScene,
      handleDeleteChapter,
      handleDeleteAct,
      handleAddScene,
      handleAddChapter,
      refetch,
      refreshHistory,
    ],
  );
  return {
    acts,
    isCreating,
    cardActions,
    addAct: () => enterNew(handleAddAct(novelId), newAct),
    orderActs(next: StructureAct[]) {
      layOut(() => next);
      whileSaving(structure.handleActDrop(next, novelId));
    },
    /** For a novel that shows no acts: all its chapters lie in the first. */
    orderChapters(next: StructureChapter[]) {
      const [first] = acts;
      if (!first) return;
      layOut((laid) => laid.map((act) => ({ ...act, chapters: act.id === first.id ? next : [] })));
      whileSaving(structure.handleChapterOrder(next, first.id));
    },
    /** For a novel that shows only scenes: they all lie in the first chapter. */
    orderScenes(next: StructureChapter['scenes']) {
      const first = acts[0]?.chapters[0];
      if (!first) return;
      layOut((laid) =>
        laid.map((act) => ({
          ...act,
          chapters: act.chapters.map((chapter) => ({
            ...chapter,
            scenes: chapter.id === first.id ? next : [],
          })),
        })),
      );
      whileSaving(structure.handleSceneOrder(next, first.id));
    },
  };
}

/** For what is called later and need not draw anything again. */
function useLatest<Value>(value: Value) {
  const latest = useRef(value);
  latest.current = value;
  return latest;
}

function withChapter(
  act: StructureAct,
  chapterId: string,
  change: (chapter: StructureChapter) => StructureChapter,
): StructureAct {
  if (!act.chapters.some(({ id }) => id === chapterId)) return act;
  return {
    ...act,
    chapters: act.chapters.map((chapter) => (chapter.id === chapterId ? change(chapter) : chapter)),
  };
}

const newAct = (id: string) => `.act-card[data-act-id="${id}"] .card-title`;
const newChapter = (id: string) => `.chapter-card[data-chapter-id="${id}"] .card-title`;
export const summaryInCard = '.scene-card :is(.summary-text, .scene-summary .ProseMirror)';
const newScene = (id: string) => `[data-scene-id="${id}"]${summaryInCard}`;
