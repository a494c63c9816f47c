import { useMemo, useRef } from 'react';
import { focusField } from '../kit/keys/focus-new-field';
import type { StructureAct } from '../novel/novel-structure';
import { useStructureActions } from '../novel/structure-actions';

/** The actions that add and delete parts of the text. A new part gets the focus. */
export function usePartActions(acts: readonly StructureAct[]) {
  const actsRef = useRef(acts);
  actsRef.current = acts;
  const actions = useStructureActions(actsRef);
  return useMemo(() => {
    const { handleAddAct, handleAddChapter, handleAddScene } = actions;
    return {
      ...actions,
      onAddAct: () => focusField(`#act-${handleAddAct()} textarea`),
      onAddChapter: (actId?: string) => focusField(`#chapter-${handleAddChapter(actId)} textarea`),
      onAddScene: (chapterId?: string) =>
        focusField(`#scene-${handleAddScene(chapterId)} .scene-text .ProseMirror`),
    };
  }, [actions]);
}
